// Searches a knowledge base of 500 papers. The reference searches the plain texts for the same words.

import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout } from "node:timers/promises"
import { Effect } from "effect"
import { ripgrepIn } from "#bench/search.ts"
import type { Row, Side } from "#bench/side.ts"
import { openServices } from "#desktop/local/services.ts"

const PAPERS = 500
const WORDS_A_PAPER = 16_000
const VOCABULARY = 20_000
const BASE = "my-knowledge"

/** Words of medium frequency: each occurs in about a tenth of all passages. */
const QUESTION = [150, 300, 600].map(wordOf)

/**
 * Generates the words of a paper by Zipf's law, as in natural language: the second most common word is half as frequent
 * as the first.
 */
function* paper(number: number) {
  let seed = number + 1
  for (let count = 0; count < WORDS_A_PAPER; count++) {
    seed = (seed * 48_271) % 2_147_483_647
    yield wordOf(Math.floor(VOCABULARY ** (seed / 2_147_483_647)))
    if (count % 12 === 11) yield "。"
  }
}

/** A word of two common characters. */
function wordOf(rank: number) {
  const characterOf = (index: number) => String.fromCharCode(0x4e00 + (index % 2503))
  return characterOf(rank * 7) + characterOf(rank * 1999 + 1)
}

const folder = Effect.acquireRelease(
  Effect.sync(() => mkdtempSync(join(tmpdir(), "quorvel-bench-"))),
  (path) => Effect.sync(() => rmSync(path, { recursive: true, force: true }))
)

const inKnowledgeBase: Side = Effect.gen(function* () {
  const directory = yield* folder
  const { knowledge } = yield* Effect.acquireRelease(
    Effect.sync(() => openServices(directory)),
    (services) => Effect.promise(() => services.close())
  )
  const { documents, originals, parseQueue, search } = knowledge
  yield* Effect.promise(async () => {
    for (let number = 0; number < PAPERS; number++) {
      const bytes = Buffer.from([...paper(number)].join(""))
      const name = `${number}.txt`
      documents.add(BASE, [{ name, size: bytes.length, hash: await originals.store(name, bytes) }])
    }
    parseQueue.wake()
    while (documents.nextToParse()) await setTimeout(100)
  })
  return Effect.sync(() => {
    const start = performance.now()
    const { total } = search.passages(QUESTION.join("的"), { baseIDs: [BASE] }, 6)
    if (total === 0) throw new Error("Nothing was found")
    return performance.now() - start
  })
})

const inTexts: Side = Effect.flatMap(folder, (directory) => {
  for (let number = 0; number < PAPERS; number++)
    writeFileSync(join(directory, `${number}.txt`), [...paper(number)].join(""))
  return ripgrepIn(directory, "--count", QUESTION.join("|"), ".")
})

export const knowledgeRows: readonly Row[] = [
  {
    work: "knowledge base: search 500 papers",
    unit: "ms",
    ours: inKnowledgeBase,
    beside: inTexts,
    referenceName: "ripgrep"
  }
]

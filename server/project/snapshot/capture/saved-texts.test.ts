import { appendFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { Effect, Fiber } from "effect"
import { expect, test } from "vitest"
import { followSavedTexts } from "#server/project/snapshot/capture/saved-texts.ts"
import type { Change } from "#server/project/watcher/tree.ts"
import { newFolder } from "#test/repository.ts"

/** Follows a new folder, whose system tells of changes, or doesn't. Others may share it, and change files unnoticed. */
async function follow(
  { isWatched = true, isShared = false },
  work: (folder: string, note: (name: string) => void) => Promise<void>
) {
  const folder = newFolder("true")
  const texts: string[] = []
  let noteChange = (_change: Change) => {}
  const following = Effect.runFork(
    followSavedTexts({
      watch: (note) => {
        noteChange = note
        return isWatched ? Effect.never : Effect.fail(new Error("too many watches"))
      },
      isShared: async () => isShared,
      // Among many files, a short look finds nothing.
      readChanged: async (maxMs) => new Map(maxMs < 500 ? [] : [["looked", Buffer.from("looked")]]),
      report: (_file, content) => Effect.sync(() => void texts.push(content.toString()))
    })
  )
  await work(folder, (name) => noteChange({ file: join(folder, name), event: "change" }))
  await Effect.runPromise(Fiber.interrupt(following))
  return texts
}

test("reads each version of a text, even if it is replaced at once, and none that is empty", async () => {
  const texts = await follow({}, async (folder, note) => {
    for (const text of ["", "她的一段", "译文"]) {
      writeFileSync(join(folder, "论文.md"), text)
      note("论文.md")
      await sleep(5)
    }
    await sleep(100)
  })
  expect([...new Set(texts)]).toEqual(["她的一段", "译文"])
})

test("reads a log that never stops growing only now and then", async () => {
  const texts = await follow({}, async (folder, note) => {
    for (const end = Date.now() + 1500; Date.now() < end; await sleep(2)) {
      appendFileSync(join(folder, "run.log"), "step\n")
      note("run.log")
    }
  })
  expect(texts.length).toBeGreaterThan(0)
  expect(texts.length).toBeLessThan(10)
})

test.each([
  ["the system can't watch it", { isWatched: false }],
  ["others share it", { isShared: true }]
])("looks through the folder again and again if %s", async (_, kind) => {
  const texts = await follow(kind, () => sleep(1000))
  expect(texts.length).toBeGreaterThan(1)
})

test("reads a large Word file, but no table of that size", async () => {
  const texts = await follow({}, async (folder, note) => {
    for (const name of ["数据.csv", "论文.docx"]) {
      writeFileSync(join(folder, name), name.padEnd(3_000_000))
      note(name)
    }
    await sleep(200)
  })
  expect(new Set(texts.map((text) => text.trim()))).toEqual(new Set(["论文.docx"]))
})

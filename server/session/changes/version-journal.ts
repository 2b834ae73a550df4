// Stores what the user saves while programs work. They may outlive the server, and then replace it.

import { Effect } from "effect"
import type { Key } from "#server/runtime/storage/key.ts"
import type { Storage } from "#server/runtime/storage/storage.ts"
import { noteVersion, type Period, savedTextsOf } from "#server/session/changes/period.ts"

interface StoredText {
  readonly file: string
  readonly content: string
}

const pauseMs = 500
/** Programs may write texts all the time. Storing them takes no more than this share of it. */
const maxWriteShare = 1 / 20
const maxBytes = 32 * 1024 ** 2

/** The journal belongs to the note of the same period. */
export function makeVersionJournal(storage: Storage["Service"], [, ...noteKey]: Key) {
  const key = ["saved-texts", ...noteKey]
  let stored: readonly Uint8Array[] = []

  /** Writes nothing if the texts are stored already. */
  const write = Effect.fnUntraced(
    function* (period: Period) {
      const texts = latestOf(savedTextsOf(period))
      const contents = texts.map(({ content }) => content)
      if (contents.length === stored.length && contents.every((content, index) => content === stored[index])) return
      const document = texts.map(({ file, content }): StoredText => ({
        file,
        content: Buffer.from(content).toString("base64")
      }))
      yield* storage.write(key, document)
      stored = contents
    },
    Effect.ignore({ log: "Warn" })
  )

  return {
    write,
    /** Runs until it is interrupted. */
    follow: Effect.fnUntraced(function* (period: Period) {
      for (let waitMs = pauseMs; ;) {
        yield* Effect.sleep(waitMs)
        const start = performance.now()
        yield* write(period)
        waitMs = Math.max(pauseMs, (performance.now() - start) / maxWriteShare)
      }
    }),
    /** Notes the stored texts in a period that continues the earlier one. */
    restore: Effect.fnUntraced(
      function* (period: Period) {
        for (const { file, content } of yield* storage.read<readonly StoredText[]>(key))
          yield* noteVersion(period, file, Buffer.from(content, "base64"))
      },
      Effect.catchTag("NotFoundError", () => Effect.void),
      Effect.ignore({ log: "Warn" })
    ),
    remove: Effect.ignore(storage.remove(key), { log: "Warn" })
  }
}

/** Returns the last texts that fit into the journal. */
function latestOf(texts: ReturnType<typeof savedTextsOf>) {
  let bytesLeft = maxBytes
  const latest = texts.toReversed().filter(({ content }) => {
    if (content.length > bytesLeft) return false
    bytesLeft -= content.length
    return true
  })
  return latest.toReversed()
}

export type VersionJournal = ReturnType<typeof makeVersionJournal>

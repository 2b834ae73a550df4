// Collects the output of a running command. Keeps only the end of a long output in memory, and all of it in a file.

import { Effect, Semaphore } from "effect"
import type { Limits } from "#server/tool/output-limits.ts"
import { type SavedOutput, saveOutput } from "#server/tool/saved-output.ts"
import { cutText } from "#server/tool/truncate.ts"

const previewLength = 8 * 1024

export interface FinishedOutput {
  /** The text for the model: all output, or its end. */
  readonly text: string
  /** The file with the full output, if `text` is only the end. */
  readonly outputPath: string | undefined
  /** Paragraphs to put before a truncated text. */
  readonly notice: readonly string[]
  /** The last part, for clients to show. */
  readonly preview: string
}

export function collectOutput(limits: Limits) {
  const lock = Semaphore.makeUnsafe(1)
  let recent = ""
  let size = 0
  let saved: SavedOutput | undefined
  /** The first error while saving, with which `finish` fails. */
  let failure: Effect.Effect<void> = Effect.void

  /** Returns once the text is saved, so that a fast command is slowed down to the speed of the disk. */
  const add = Effect.fnUntraced(
    function* (text: string) {
      recent += text
      size += Buffer.byteLength(text)
      if (saved !== undefined) yield* saved.append(text)
      else if (size > limits.maxBytes) saved = yield* saveOutput(recent)
      if (recent.length > 4 * limits.maxBytes) recent = recent.slice(-2 * limits.maxBytes)
    },
    Effect.tapDefect((error) => Effect.sync(() => (failure = Effect.die(error)))),
    lock.withPermit
  )

  const preview = () => recent.slice(-previewLength).toWellFormed()

  const finish: Effect.Effect<FinishedOutput> = lock.withPermit(
    Effect.gen(function* () {
      yield* failure
      const text = cutText(recent, limits, "tail").kept
      if (text.length < recent.length) saved ??= yield* saveOutput(recent)
      const notice = saved === undefined ? [] : ["...output truncated...", saved.notice()]
      return { text, outputPath: saved?.path, notice, preview: preview() }
    })
  )

  return { add, finish, preview }
}

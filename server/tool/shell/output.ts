// The output of a running command. However much it prints, memory holds only its end: the whole is in a file by then.

import { Effect, Semaphore } from "effect"
import type { Limits } from "#server/tool/output-limits.ts"
import { type SavedOutput, saveOutput } from "#server/tool/saved-output.ts"
import { cutText } from "#server/tool/truncate.ts"

const previewLength = 8 * 1024

export interface FinishedOutput {
  /** What the model reads: all of it, or the end. */
  readonly text: string
  /** The file that holds it, if the text is not all. */
  readonly outputPath: string | undefined
  /** The paragraphs that stand before a text that is only the end. */
  readonly notice: readonly string[]
  /** The last words, for whoever watches. */
  readonly preview: string
}

export function collectOutput(limits: Limits) {
  const lock = Semaphore.makeUnsafe(1)
  let recent = ""
  let size = 0
  let saved: SavedOutput | undefined
  /** Once something could not be saved, there is no result. */
  let failure: Effect.Effect<void> = Effect.void

  /** Returns when the text is safe, so that no command prints faster than its output can be saved. */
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
      const text = tail(recent, limits)
      if (text.length < recent.length) saved ??= yield* saveOutput(recent)
      const notice = saved === undefined ? [] : ["...output truncated...", saved.notice()]
      return { text, outputPath: saved?.path, notice, preview: preview() }
    })
  )

  return { add, finish, preview }
}

/** The last lines that fit; when not even one does, the end of it. */
function tail(text: string, limits: Limits) {
  const { kept, removed } = cutText(text, limits, "tail")
  if (removed === undefined || kept.trim() !== "") return kept
  const bytes = Buffer.from(text)
  let start = bytes.length - limits.maxBytes
  while ((bytes[start]! & 0xc0) === 0x80) start++
  return bytes.toString("utf8", Math.max(start, 0))
}

// The output of a running command. However much it prints, memory holds only its end: the whole is in a file by then.

import { appendFile } from "node:fs/promises"
import { Effect, Semaphore } from "effect"
import { cutText, type Limits, type Truncate } from "#server/tool/truncate.ts"

const previewLength = 8 * 1024

export interface FinishedOutput {
  /** What the model reads: all of it, or the end. */
  readonly text: string
  /** The file that holds all of it, if the text does not. */
  readonly outputPath: string | undefined
  /** The last words, for whoever watches. */
  readonly preview: string
}

export const collectOutput = (truncate: Truncate["Service"], limits: Limits) => {
  const lock = Semaphore.makeUnsafe(1)
  let recent = ""
  let size = 0
  let outputPath: string | undefined

  /** Returns when the text is safe, so that no command prints faster than its output can be saved. */
  const add = Effect.fnUntraced(function* (text: string) {
    recent += text
    size += Buffer.byteLength(text)
    const path = outputPath
    if (path !== undefined) yield* Effect.promise(() => appendFile(path, text))
    else if (size > limits.maxBytes) outputPath = yield* truncate.write(recent)
    if (recent.length > 4 * limits.maxBytes) recent = recent.slice(-2 * limits.maxBytes)
  }, lock.withPermit)

  const preview = () => recent.slice(-previewLength).toWellFormed()

  const finish: Effect.Effect<FinishedOutput> = lock.withPermit(
    Effect.gen(function* () {
      const text = tail(recent, limits)
      if (text.length < recent.length) outputPath ??= yield* truncate.write(recent)
      return { text, outputPath, preview: preview() }
    })
  )

  return { add, finish, preview }
}

/** The paragraphs that stand before an output of which only the end is told. */
export const savedOutputNotice = (outputPath: string | undefined) =>
  outputPath === undefined ? [] : ["...output truncated...", `Full output saved to: ${outputPath}`]

/** The last lines that fit; when not even one does, the end of it. */
const tail = (text: string, limits: Limits) => {
  const { kept, removed } = cutText(text, limits, "tail")
  if (removed === undefined || kept.trim() !== "") return kept
  const bytes = Buffer.from(text)
  let start = bytes.length - limits.maxBytes
  while ((bytes[start]! & 0xc0) === 0x80) start++
  return bytes.toString("utf8", Math.max(start, 0))
}

// Aborts a job that exceeds its time limit, or writes too much to the disk.

import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { CompileFailure, FAILURES } from "#desktop/local/tex/failure.ts"

export type Limits = typeof LIMITS

export const LIMITS = { timeoutMs: 240_000, outputBytes: 512 * MEBIBYTE }

const STEP_MS = 1000

export function createWatchdog({ timeoutMs, outputBytes }: Limits, cancellation: AbortSignal, isMiKTeX: boolean) {
  const exceeded = new AbortController()
  const stop = (message: string) => exceeded.abort(new CompileFailure(message))
  // Counts ticks instead of comparing clock times, so that time in which the computer sleeps doesn't count.
  const step = Math.min(timeoutMs, STEP_MS)
  let remainingMs = timeoutMs
  const clock = setInterval(() => (remainingMs -= step) > 0 || stop(FAILURES.tooLong(timeoutMs, isMiKTeX)), step)
  let measuring: NodeJS.Timeout | undefined

  return {
    signal: AbortSignal.any([cancellation, exceeded.signal]),

    measure(writtenBytes: () => Promise<number>) {
      clearInterval(measuring)
      measuring = setInterval(() => {
        writtenBytes().then(
          (bytes) => bytes > outputBytes && stop(FAILURES.tooLarge),
          (error: unknown) => console.warn("Could not measure a build folder", error)
        )
      }, STEP_MS)
    },

    [Symbol.dispose]() {
      clearInterval(clock)
      clearInterval(measuring)
    }
  }
}

import { withinDeadline } from "#desktop/cloud/deadline.ts"

/** Settles when the work does, and else when the signal fires or the time is up. */
export async function withLimit<Result>(
  signal: AbortSignal,
  timeoutMs: number,
  work: (signal: AbortSignal) => Promise<Result>
) {
  // Node can collect a signal of `AbortSignal.timeout` that only others follow, and it then never fires.
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(new Error(`No answer in ${timeoutMs} ms`)), timeoutMs)
  const both = AbortSignal.any([signal, limit.signal])
  try {
    both.throwIfAborted()
    return await withinDeadline(work(both), both)
  } finally {
    clearTimeout(timer)
  }
}

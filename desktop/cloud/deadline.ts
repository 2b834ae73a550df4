/**
 * Settles like the operation, or rejects with the signal's reason if that comes first. The operation is not cancelled.
 */
export function withinDeadline<Result>(operation: Promise<Result>, signal: AbortSignal) {
  return new Promise<Result>((resolve, reject) => {
    const abort = () => reject(signal.reason)
    if (signal.aborted) abort()
    else signal.addEventListener("abort", abort, { once: true })
    void operation.then(resolve, reject).finally(() => signal.removeEventListener("abort", abort))
  })
}

/**
 * Does the same for work that has a time limit, and passes it a signal that covers both. The signal is also aborted when
 * the work is done, which ends downloads that it has left.
 */
export async function withTimeout<Result>(
  signal: AbortSignal,
  timeoutMs: number,
  work: (signal: AbortSignal) => Promise<Result>
) {
  // Not `AbortSignal.timeout`: Node can garbage collect such a signal if only combined signals refer to it, and then it
  // never fires.
  const timeout = new AbortController()
  const timer = setTimeout(() => timeout.abort(new Error(`No answer in ${timeoutMs} ms`)), timeoutMs)
  const combined = AbortSignal.any([signal, timeout.signal])
  try {
    combined.throwIfAborted()
    return await withinDeadline(work(combined), combined)
  } finally {
    clearTimeout(timer)
    timeout.abort()
  }
}

/** The operation's outcome, or the signal's reason if that comes first. The operation itself goes on. */
export function withinDeadline<Result>(operation: Promise<Result>, signal: AbortSignal) {
  return new Promise<Result>((resolve, reject) => {
    const abort = () => reject(signal.reason)
    if (signal.aborted) abort()
    else signal.addEventListener("abort", abort, { once: true })
    void operation.then(resolve, reject).finally(() => signal.removeEventListener("abort", abort))
  })
}

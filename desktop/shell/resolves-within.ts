/** Returns whether the promise was fulfilled in time. Rejects if the promise does. */
export async function resolvesWithin(timeoutMs: number, promise: Promise<unknown>) {
  const late = Promise.withResolvers<boolean>()
  const timer = setTimeout(() => late.resolve(false), timeoutMs)
  try {
    return await Promise.race([promise.then(() => true), late.promise])
  } finally {
    clearTimeout(timer)
  }
}

/** Limits how often a file that changes constantly is read. */
const MIN_INTERVAL_MS = 100

interface PendingRead {
  done: Promise<void>
  hasStarted: boolean
  nextRead?: Promise<void>
}

/**
 * Runs one read at a time for each path. Forced requests during a read share one more read afterwards, because the
 * current one may have missed their change. `read` must not reject.
 */
export function coalesceReads(read: (path: string) => Promise<void>) {
  const pendingReads = new Map<string, PendingRead>()
  const lastStarts = new Map<string, number>()

  function requestRead(path: string, force = false): Promise<void> {
    const pendingRead = pendingReads.get(path)
    if (!pendingRead) return startRead(path, force)
    if (!force || !pendingRead.hasStarted) return pendingRead.done
    return (pendingRead.nextRead ??= pendingRead.done.then(() => requestRead(path, true)))
  }

  function startRead(path: string, force: boolean) {
    const { promise: done, resolve } = Promise.withResolvers<void>()
    const pendingRead: PendingRead = { done, hasStarted: false }
    pendingReads.set(path, pendingRead)

    async function run() {
      pendingRead.hasStarted = true
      lastStarts.set(path, performance.now())
      await read(path)
      pendingReads.delete(path)
      resolve()
    }

    const waitMs = (lastStarts.get(path) ?? -Infinity) + MIN_INTERVAL_MS - performance.now()
    if (force && waitMs > 0) setTimeout(() => void run(), waitMs)
    else void run()
    return done
  }

  return requestRead
}

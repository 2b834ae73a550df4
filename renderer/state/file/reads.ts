/** Limits how often a file that changes constantly is read. */
const MIN_INTERVAL_MS = 100

interface Flight {
  done: Promise<void>
  started: boolean
  again?: Promise<void>
}

/**
 * Runs one read at a time for each path. Forced requests during a read share one more read afterwards, because the
 * current one may have missed their change. `read` must not reject.
 */
export function coalesceReads(read: (path: string) => Promise<void>) {
  const flights = new Map<string, Flight>()
  const lastStarts = new Map<string, number>()

  function request(path: string, force = false): Promise<void> {
    const flight = flights.get(path)
    if (!flight) return start(path, force)
    if (!force || !flight.started) return flight.done
    return (flight.again ??= flight.done.then(() => request(path, true)))
  }

  function start(path: string, force: boolean) {
    const { promise: done, resolve } = Promise.withResolvers<void>()
    const flight: Flight = { done, started: false }
    flights.set(path, flight)

    async function run() {
      flight.started = true
      lastStarts.set(path, performance.now())
      await read(path)
      flights.delete(path)
      resolve()
    }

    const waitMs = (lastStarts.get(path) ?? -Infinity) + MIN_INTERVAL_MS - performance.now()
    if (force && waitMs > 0) setTimeout(() => void run(), waitMs)
    else void run()
    return done
  }

  return request
}

// Maps the fixed address of the local services to the port on which they listen now. The saved sign-in is bound to the
// address, so that must not contain a port. Its name can't be resolved by DNS.

import { setTimeout as sleep } from "node:timers/promises"
import { LOCAL_BACKEND } from "#common/product.ts"
import { withinDeadline } from "#desktop/cloud/deadline.ts"
import { errorCode } from "#desktop/cloud/private-file.ts"

const START_WAIT_MS = 10_000
const RETRY_MS = 50

/** Wraps `fetch` so that requests to the local services go to their current port. */
export function withLocalServices(transport: typeof fetch, environment = process.env): typeof fetch {
  return async (input, init) => {
    const target = localAddress(input instanceof Request ? input.url : String(input), environment)
    if (!target) return transport(input, init)
    const attempt = () => transport(input instanceof Request ? new Request(target, input.clone()) : target, init)
    return retryWhileRefused(attempt, init?.signal)
  }
}

/**
 * Returns the current address of the local services for an address with their fixed name, or undefined for any other.
 */
export function localAddress(address: string, environment = process.env) {
  const url = URL.parse(address)
  const listener = environment["QUORVEL_LOCAL_URL"]
  return url?.origin === LOCAL_BACKEND && listener ? new URL(listener).origin + url.pathname + url.search : undefined
}

/**
 * Retries while the connection is refused, because the services may be starting. Nothing has been sent by then, so a
 * retry is safe.
 */
async function retryWhileRefused(attempt: () => Promise<Response>, signal: AbortSignal | null | undefined) {
  const deadline = Date.now() + START_WAIT_MS
  while (true) {
    try {
      return await attempt()
    } catch (error) {
      const isRefused = error instanceof Error && errorCode(error.cause) === "ECONNREFUSED"
      if (!isRefused || Date.now() > deadline) throw error
    }
    // A request that waits must not delay the end of the app.
    const pause = sleep(RETRY_MS, undefined, { ref: false })
    await (signal ? withinDeadline(pause, signal) : pause)
  }
}

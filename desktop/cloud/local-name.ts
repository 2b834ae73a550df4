// The local services' address keys the account's folder, so it holds no port; and it never resolves.

import { setTimeout as sleep } from "node:timers/promises"
import { LOCAL_BACKEND } from "#common/product.ts"
import { withinDeadline } from "#desktop/cloud/deadline.ts"
import { errorCode } from "#desktop/cloud/private-file.ts"

const START_WAIT_MS = 10_000
const RETRY_MS = 50

/** Sends what is addressed to the local services to the port on which they listen this time. */
export function withLocalServices(transport: typeof fetch, environment = process.env): typeof fetch {
  return async (input, init) => {
    const target = localAddress(input instanceof Request ? input.url : String(input), environment)
    if (!target) return transport(input, init)
    const attempt = () => transport(input instanceof Request ? new Request(target, input.clone()) : target, init)
    return onceListening(attempt, init?.signal)
  }
}

/** Where an address of the local services is answered this time. Nothing for any other address. */
export function localAddress(address: string, environment = process.env) {
  const [url, listener] = [URL.parse(address), environment["QUORVEL_LOCAL_URL"]]
  return url?.origin === LOCAL_BACKEND && listener ? new URL(listener).origin + url.pathname + url.search : undefined
}

/** Their process may be starting, or starting again. A refused connection has sent nothing, so a retry is safe. */
async function onceListening(attempt: () => Promise<Response>, signal: AbortSignal | null | undefined) {
  const deadline = Date.now() + START_WAIT_MS
  while (true) {
    try {
      return await attempt()
    } catch (error) {
      const isRefused = error instanceof Error && errorCode(error.cause) === "ECONNREFUSED"
      if (!isRefused || Date.now() > deadline) throw error
    }
    await (signal ? withinDeadline(sleep(RETRY_MS), signal) : sleep(RETRY_MS))
  }
}

// The state of the connection to a server, shared by the event stream and all other requests.

import { createSignal } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import type { Fetch } from "#renderer/sync/server/request.ts"

export type Link = ReturnType<typeof createLink>

type Send = (request: Request, init?: RequestInit) => Promise<Response>

/** The number of idle HTTP/1.1 connections that a browser keeps for a host. */
const CONNECTIONS_PER_HOST = 6

const RENEWAL_MS = 3000

export function createLink(url: string, send: Send, signal: AbortSignal) {
  const [status, setStatus] = createSignal<"opening" | "open" | "lost">("opening")
  let calls = new AbortController()
  let answerCount = 0
  let retryDelay: AbortController | undefined
  let renewal: Promise<unknown> = Promise.resolve()
  const retryNow = () => retryDelay?.abort()

  /** Used by all requests except the event stream. A response also means that the stream can connect again. */
  const fetch: Fetch = async (request) => {
    await renewal
    const response = await send(request, { signal: AbortSignal.any([request.signal, calls.signal]) })
    answerCount++
    if (response.ok) retryNow()
    return response
  }

  return {
    status,
    fetch,
    retryNow,
    markOpen: () => void setStatus("open"),
    markLost: () => void setStatus("lost"),
    /** The number of responses so far. */
    answerCount: () => answerCount,
    /** Aborts all running requests. Their connections are dead too, and would block later requests. */
    abortRequests() {
      calls.abort(new TypeError("Failed to fetch: the server fell silent"))
      calls = new AbortController()
      renewal = renewConnections(url, send)
    },
    async waitForRetry(ms: number) {
      retryDelay = new AbortController()
      await sleep(ms, AbortSignal.any([signal, retryDelay.signal]))
      await renewal
    }
  }
}

/**
 * Browsers reuse idle connections without noticing that they are dead, and then a request never ends. Aborting a
 * request closes its connection, except after a CORS preflight, which these requests don't need.
 */
function renewConnections(url: string, send: Send) {
  const signal = AbortSignal.timeout(RENEWAL_MS)
  // The addresses differ, because the browser's cache sends equal requests one after the other.
  const calls = Array.from({ length: CONNECTIONS_PER_HOST }, (_, index) => new Request(`${url}/global/health?${index}`))
  // Without credentials, so that the browser doesn't ask the user for a password if the server serves the page itself.
  return Promise.allSettled(calls.map((call) => send(call, { credentials: "omit", signal })))
}

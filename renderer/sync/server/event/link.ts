// What the event stream and the other calls to a server learn from each other about the connection.

import { createSignal } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import type { Fetch } from "#renderer/sync/server/request.ts"

export type Link = ReturnType<typeof createLink>

type Send = (request: Request, init?: RequestInit) => Promise<Response>

/** So many connections to a host does a browser keep for later calls. */
const CONNECTIONS = 6

const RENEWAL_MS = 3000

export function createLink(url: string, send: Send, signal: AbortSignal) {
  const [status, setStatus] = createSignal<"opening" | "open" | "lost">("opening")
  let calls = new AbortController()
  let answers = 0
  let pause: AbortController | undefined
  let renewal: Promise<unknown> = Promise.resolve()
  const retryNow = () => pause?.abort()

  /** For every call but the stream's own. An answer shows that the server is back. */
  const fetch: Fetch = async (request) => {
    await renewal
    const response = await send(request, { signal: AbortSignal.any([request.signal, calls.signal]) })
    answers++
    if (response.ok) retryNow()
    return response
  }

  return {
    status,
    fetch,
    retryNow,
    heard: () => void setStatus("open"),
    lost: () => void setStatus("lost"),
    /** How many calls the server has answered. */
    answers: () => answers,
    /** What killed the stream unnoticed has killed the open calls too, and later ones would queue behind them. */
    fellSilent() {
      calls.abort(new TypeError("Failed to fetch: the server fell silent"))
      calls = new AbortController()
      renewal = renewConnections(url, send)
    },
    async wait(ms: number) {
      pause = new AbortController()
      await sleep(ms, AbortSignal.any([signal, pause.signal]))
      await renewal
    }
  }
}

/**
 * A browser doesn't notice that idle connections have died, and gives them to the next calls, which would hang for ever.
 * A call that is ended takes its connection along, unless a preflight went before it: these are simple enough for none.
 */
function renewConnections(url: string, send: Send) {
  const signal = AbortSignal.timeout(RENEWAL_MS)
  // Equal calls would wait for each other in the browser's cache.
  const calls = Array.from({ length: CONNECTIONS }, (_, index) => new Request(`${url}/global/health?${index}`))
  // With credentials, a browser that shows the server's own pages would ask the user for the password.
  return Promise.allSettled(calls.map((call) => send(call, { credentials: "omit", signal })))
}

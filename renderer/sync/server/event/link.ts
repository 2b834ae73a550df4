// What the event stream and the other calls to a server learn from each other about the connection.

import { createSignal } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import type { Fetch } from "../request.ts"

export type Link = ReturnType<typeof createLink>

export function createLink(send: (request: Request, init?: RequestInit) => Promise<Response>, signal: AbortSignal) {
  const [status, setStatus] = createSignal<"opening" | "open" | "lost">("opening")
  let reads = new AbortController()
  let pause: AbortController | undefined
  const retryNow = () => pause?.abort()

  /** For every call but the stream's own. An answer shows that the server is back. */
  const fetch: Fetch = async (request) => {
    const init = request.method === "GET" ? { signal: AbortSignal.any([request.signal, reads.signal]) } : undefined
    const response = await send(request, init)
    if (response.ok) retryNow()
    return response
  }

  return {
    status,
    fetch,
    retryNow,
    heard: () => void setStatus("open"),
    lost: () => void setStatus("lost"),
    /** What killed the stream unnoticed has killed the open reads too, and later reads would queue behind them. */
    fellSilent() {
      reads.abort(new TypeError("Failed to fetch: the server fell silent"))
      reads = new AbortController()
    },
    wait(ms: number) {
      pause = new AbortController()
      return sleep(ms, AbortSignal.any([signal, pause.signal]))
    }
  }
}

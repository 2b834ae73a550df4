// What the event stream and the other calls to a server learn from each other about the connection.

import { createSignal } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import type { Fetch } from "../request.ts"

export type Link = ReturnType<typeof createLink>

export function createLink(send: (request: Request, init?: RequestInit) => Promise<Response>, signal: AbortSignal) {
  const [status, setStatus] = createSignal<"opening" | "open" | "lost">("opening")
  let calls = new AbortController()
  let answers = 0
  let pause: AbortController | undefined
  const retryNow = () => pause?.abort()

  /** For every call but the stream's own. An answer shows that the server is back. */
  const fetch: Fetch = async (request) => {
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
    },
    wait(ms: number) {
      pause = new AbortController()
      return sleep(ms, AbortSignal.any([signal, pause.signal]))
    }
  }
}

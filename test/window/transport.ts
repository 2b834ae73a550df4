// What Playwright talks to in place of the browser. By itself it would pass over the pages of desktop/host, whose types
// are "webview" and "app", and it would attach to popups while they open, which freezes their opener.

import { once } from "node:events"
import type { Protocol } from "devtools-protocol"
import { WebSocket } from "ws"

type Target = Protocol.Target.TargetInfo
type Message = {
  id?: number
  method?: string
  sessionId?: string
  params?: { targetInfo?: Target; sessionId?: string }
}

export type Transport = {
  send(message: Message): void
  close(): void
  onmessage?: (message: object) => void
  onclose?: () => void
  /** Whether the app runs on desktop/host. Known once a page has been found. */
  onHost(): boolean
  quit(): void
}

/** Far above the ids that Playwright counts up. */
const firstOwnId = 2 ** 30

export async function connect(endpoint: string): Promise<Transport> {
  const socket = new WebSocket(endpoint, { perMessageDeflate: false, maxPayload: 0 })
  await once(socket, "open")
  const taken = new Set<string>()
  const embedded = new Set<string | undefined>()
  let ownId = firstOwnId
  const write = (message: object) => socket.readyState === socket.OPEN && socket.send(JSON.stringify(message))
  const isEmbedded = ({ type }: Target) => type === "webview" || type === "app"

  const transport: Transport = {
    onHost: () => embedded.size > 0,
    quit: () => write({ id: ownId++, method: "Browser.close" }),
    close: () => socket.close(),
    send(message) {
      const { method, params, sessionId } = message
      const instead = (method: string, params: object) => write({ ...message, method, params })
      if (method === "Target.setAutoAttach" && !sessionId) instead("Target.setDiscoverTargets", { discover: true })
      else if (method === "Target.setAutoAttach")
        instead(method, { ...params, filter: [{ type: "iframe" }, { type: "worker" }] })
      // Otherwise the page keeps what it has loaded, for a debugger that never asks, and tells of megabytes that it posts.
      else if (method === "Network.enable")
        instead(method, { ...params, maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1e6 })
      // The protocol's reload would reload the whole window.
      else if (method === "Page.reload" && embedded.has(sessionId))
        instead("Runtime.evaluate", { expression: "location.reload()" })
      else write(message)
    }
  }

  function consider(target: Target) {
    // The host attaches to a page as soon as that is safe.
    if (taken.has(target.targetId) || !(target.type === "page" || (target.attached && isEmbedded(target)))) return
    taken.add(target.targetId)
    write({ id: ownId++, method: "Target.attachToTarget", params: { targetId: target.targetId, flatten: true } })
  }

  socket.on("error", (error) => console.error("The debugging port has failed:", error))
  socket.on("close", () => transport.onclose?.())
  socket.on("message", (data) => {
    const message: Message = JSON.parse(String(data))
    const { id = 0, method, params, sessionId } = message
    if (id >= firstOwnId) return
    const target = sessionId ? undefined : params?.targetInfo
    if (target && method !== "Target.attachedToTarget") consider(target)
    else if (target && isEmbedded(target)) {
      embedded.add(params?.sessionId)
      target.type = "page"
    }
    // Playwright expects each message in a task of its own.
    setImmediate(() => transport.onmessage?.(message))
  })
  return transport
}

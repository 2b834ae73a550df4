// A transport between Playwright and the browser. By itself, Playwright would ignore the pages of desktop/host, whose
// target types are "webview" and "app", and would attach to popups while they open, which freezes their opener.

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
  /** Whether the app runs on desktop/host. Known once a page was found. */
  onHost(): boolean
  quit(): void
}

/** Far above the message ids of Playwright, which count up from 1. */
const firstOwnId = 2 ** 30

export async function connect(endpoint: string, { hasRealFocus = false } = {}): Promise<Transport> {
  const socket = new WebSocket(endpoint, { perMessageDeflate: false, maxPayload: 0 })
  await once(socket, "open")
  const attachedIds = new Set<string>()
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
      const sendInstead = (method: string, params: object) => write({ ...message, method, params })
      if (method === "Target.setAutoAttach" && !sessionId) sendInstead("Target.setDiscoverTargets", { discover: true })
      else if (method === "Target.setAutoAttach")
        sendInstead(method, { ...params, filter: [{ type: "iframe" }, { type: "worker" }] })
      // Playwright makes every page believe that it is visible and has the focus.
      else if (method === "Emulation.setFocusEmulationEnabled" && hasRealFocus) sendInstead("Page.enable", {})
      // By default, the browser keeps all response bodies for a debugger, and reports posted data of several megabytes.
      else if (method === "Network.enable")
        sendInstead(method, { ...params, maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1e6 })
      // `Page.reload` would reload the whole window, not only the embedded page.
      else if (method === "Page.reload" && embedded.has(sessionId))
        sendInstead("Runtime.evaluate", { expression: "location.reload()" })
      else write(message)
    }
  }

  function attachIfReady(target: Target) {
    // The host itself attaches to an embedded page as soon as that is safe, so wait until it has.
    if (attachedIds.has(target.targetId) || !(target.type === "page" || (target.attached && isEmbedded(target)))) return
    attachedIds.add(target.targetId)
    write({ id: ownId++, method: "Target.attachToTarget", params: { targetId: target.targetId, flatten: true } })
  }

  socket.on("error", (error) => console.error("The debugging port has failed:", error))
  socket.on("close", () => transport.onclose?.())
  socket.on("message", (data) => {
    const message: Message = JSON.parse(String(data))
    const { id = 0, method, params, sessionId } = message
    if (id >= firstOwnId) return
    const target = sessionId ? undefined : params?.targetInfo
    if (target && method !== "Target.attachedToTarget") attachIfReady(target)
    else if (target && isEmbedded(target)) {
      embedded.add(params?.sessionId)
      target.type = "page"
    }
    // Playwright expects each message in a separate task.
    setImmediate(() => transport.onmessage?.(message))
  })
  return transport
}

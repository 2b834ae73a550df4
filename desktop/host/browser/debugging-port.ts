// Forwards connections to the browser's debugging port, except for `Browser.close`. Electron treats that command as a
// request to quit; the browser would end immediately, and pages would lose unsaved data.

import { once } from "node:events"
import { createServer, request as forward } from "node:http"
import { WebSocket, WebSocketServer } from "ws"
import { logFailure } from "#desktop/host/failure.ts"

const socketOptions = { perMessageDeflate: false, maxPayload: 0 }

export async function openDebuggingPort(port: number, endpoint: URL, quit: () => void): Promise<void> {
  // The headers are forwarded unchanged, because the browser uses them to reject foreign hosts and origins.
  const server = createServer((request, response) => {
    const { method, headers, url: path } = request
    const browserRequest = forward(
      { host: endpoint.hostname, port: endpoint.port, method, headers, path },
      (answer) => {
        answer.pipe(response.writeHead(answer.statusCode ?? 502, answer.headers))
      }
    )
    request.pipe(browserRequest.on("error", () => response.destroy()))
  })

  const sockets = new WebSocketServer({ noServer: true, ...socketOptions })
  server.on("upgrade", (request, socket, head) => {
    const { origin, host = "" } = request.headers
    const browser = new WebSocket(`ws://${endpoint.host}${request.url}`, {
      headers: { host },
      origin,
      ...socketOptions
    })
    socket.on("error", () => browser.terminate())
    browser.on("error", () => socket.destroy())
    browser.on("open", () =>
      sockets.handleUpgrade(request, socket, head, (client) => connectSockets(client, browser, quit))
    )
  })

  await once(server.listen(port, "127.0.0.1").unref(), "listening")
  const address = server.address()
  if (typeof address === "object")
    console.error(`DevTools listening on ws://127.0.0.1:${address?.port}${endpoint.pathname}`)
}

function connectSockets(client: WebSocket, browser: WebSocket, quit: () => void) {
  browser.on("message", (data) => client.send(data, { binary: false }))
  client.on("message", (data) => {
    const text = String(data)
    const { id, method }: { id?: number; method?: string } = text.includes("Browser.close") ? JSON.parse(text) : {}
    if (method !== "Browser.close") return browser.send(text)
    client.send(JSON.stringify({ id, result: {} }))
    quit()
  })
  client.on("error", logFailure("serve the debugging port"))
  client.on("close", () => browser.close())
  browser.on("close", () => client.terminate())
}

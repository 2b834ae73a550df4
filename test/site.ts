import { once } from "node:events"
import { createServer, type IncomingMessage } from "node:http"
import type { AddressInfo } from "node:net"
import { Effect } from "effect"

/** Serves `pages` on loopback during the test: a string as text, a number as a status, anything else as JSON. */
export const serveSite = Effect.fnUntraced(function* (pages: Record<string, unknown>) {
  const requests: IncomingMessage[] = []
  const server = createServer((request, response) => {
    requests.push(request)
    const page = pages[decodeURI(request.url ?? "").split("?")[0]!] ?? 404
    if (typeof page === "number") response.writeHead(page).end()
    else response.end(typeof page === "string" ? page : JSON.stringify(page))
  }).listen(0, "127.0.0.1")
  yield* Effect.addFinalizer(() => Effect.sync(() => server.close().closeAllConnections()))
  yield* Effect.promise(() => once(server, "listening"))
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, pages, requests }
})

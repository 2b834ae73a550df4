/*
 * Runs an HTTP server on loopback for the length of a test. A request is recorded in `seen`, then
 * redirected, refused, answered with a fixed model list or piped to the model server.
 */
import { once } from "node:events"
import { createServer, type IncomingMessage, request } from "node:http"
import type { AddressInfo } from "node:net"
import { onTestFinished } from "vitest"

/** A provider that accepts the key "k", and forwards requests to the scripted model. */
export async function startProvider(modelURL: string) {
  const seen: IncomingMessage[] = []
  const server = createServer((incoming, response) => {
    const { url = "", method, headers } = incoming
    seen.push(incoming)
    // Tested before the key, so the redirect is answered even without one.
    if (url === "/moved/models") response.writeHead(302, { location: "/target/models" }).end()
    else if (headers.authorization !== "Bearer k") response.writeHead(401).end()
    else if (url === "/v1/models")
      response.end(JSON.stringify({ data: [{ id: " a ", name: "Alpha" }, { id: "a" }, {}] }))
    else
      incoming.pipe(
        request(new URL(url, modelURL), { method, headers }, (answer) =>
          answer.pipe(response.writeHead(answer.statusCode ?? 500, answer.headers))
        )
      )
  })
  // Port 0 lets the system pick a free port, known once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening")
  onTestFinished(() => server.close().closeAllConnections())
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, seen }
}

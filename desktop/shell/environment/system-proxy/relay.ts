// Windows and macOS keep the user's proxy in their settings. It may differ by address, and is often switched on and off.
// Node, git and most other programs know only variables, so these name a relay that asks the system for every connection.

import { once } from "node:events"
import { createServer, type IncomingMessage, request as sendRequest, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import type { Duplex } from "node:stream"
import { nameProxy } from "#common/env-proxy.ts"
import { proxyFor } from "#common/proxy.ts"
import { dial, type Hop, parseRoute, tunnel } from "#desktop/shell/environment/system-proxy/route.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { within } from "#desktop/shell/within.ts"

/** Answers like a proxy's own script, such as "PROXY 127.0.0.1:7890; DIRECT". */
type Resolve = (url: string) => Promise<string>

/** Some networks are searched for settings, which takes long where there are none. */
const SEARCH_LIMIT_MS = 3000
const ANY_ADDRESS = "https://example.com/"
const INTERVAL_MS = 10_000

/** Leaves a proxy that the user has named alone. `onLater` hears of one that the system has only after the start. */
export async function followSystemProxy(
  resolve: Resolve,
  onLater: (address: string) => void,
  environment = process.env
) {
  if (proxyFor("http", environment) || proxyFor("https", environment)) return
  if (await relaySystemProxy(resolve, environment)) return
  const timer = setInterval(() => {
    relaySystemProxy(resolve, environment).then(
      (relay) => {
        if (!relay) return
        clearInterval(timer)
        onLater(proxyFor("http", environment))
      },
      logFailure("main", "failed to follow the system's proxy")
    )
  }, INTERVAL_MS).unref()
}

/** Does nothing where the system has no proxy. */
export async function relaySystemProxy(resolve: Resolve, environment = process.env) {
  let hasProxy = false
  const asked = resolve(ANY_ADDRESS).then((route) => {
    hasProxy = parseRoute(route)[0]?.type !== "DIRECT"
  })
  await within(SEARCH_LIMIT_MS, asked)
  if (!hasProxy) return undefined

  const relay = createServer((request, response) => {
    forward(request, response, resolve).catch(() => response.writeHead(502).end())
  })
  relay.on("connect", (request, client, head) => {
    client.on("error", () => client.destroy())
    connect(request, client, head, resolve).catch(() => client.end("HTTP/1.1 502 Bad Gateway\r\n\r\n"))
  })
  relay.listen(0, "127.0.0.1").unref()
  await once(relay, "listening")
  const address = `http://127.0.0.1:${(relay.address() as AddressInfo).port}`
  nameProxy(address, environment)
  return relay
}

async function connect({ url = "" }: IncomingMessage, client: Duplex, head: Buffer, resolve: Resolve) {
  const { hostname, port } = new URL(`https://${url}`)
  const server = await firstThatWorks(await resolve(`https://${url}/`), (hop) =>
    tunnel(hop, hostname, Number(port) || 443)
  )
  server.on("error", () => client.destroy()).on("close", () => client.destroy())
  client.on("close", () => server.destroy())
  client.write("HTTP/1.1 200 Connection Established\r\n\r\n")
  server.write(head)
  server.pipe(client).pipe(server)
}

/** A request without encryption names its whole address, which only another proxy wants to see. */
async function forward(request: IncomingMessage, response: ServerResponse, resolve: Resolve) {
  const url = new URL(request.url ?? "")
  const { socket, path } = await firstThatWorks(await resolve(url.href), async (hop) =>
    hop.type === "PROXY"
      ? { socket: await dial(hop.hostname, hop.port), path: url.href }
      : { socket: await tunnel(hop, url.hostname, Number(url.port) || 80), path: url.pathname + url.search }
  )
  // Nobody would use the connection again.
  const headers = { ...request.headers, connection: "close" }
  const passed = sendRequest({ createConnection: () => socket, method: request.method, headers, path })
  passed.on("response", (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers)
    answer.pipe(response)
  })
  passed.on("error", () => response.destroy())
  request.pipe(passed)
}

async function firstThatWorks<Result>(route: string, attempt: (hop: Hop) => Promise<Result>) {
  let failure: unknown
  for (const hop of parseRoute(route)) {
    try {
      return await attempt(hop)
    } catch (error) {
      failure = error
    }
  }
  throw failure
}

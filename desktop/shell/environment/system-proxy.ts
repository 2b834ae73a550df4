// Makes programs use the system's proxy. Windows and macOS keep it in their settings, where it may depend on the
// address and change at any time. Node, git and most other programs only read variables, so these point to a local
// relay that asks the system for every connection.

import { once } from "node:events"
import {
  type ClientRequest,
  createServer,
  type IncomingMessage,
  request as sendRequest,
  type ServerResponse,
  STATUS_CODES
} from "node:http"
import { type AddressInfo, connect, type Socket } from "node:net"
import type { Duplex } from "node:stream"
import { proxyFor } from "#common/network/proxy.ts"
import { setProxyVariables } from "#common/node/env-proxy.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"

/** Returns a route in the format of a proxy script, such as "PROXY 127.0.0.1:7890; DIRECT". */
type Resolve = (url: string) => Promise<string>

/** Some systems search the network for proxy settings, which takes long if there are none. */
const SEARCH_TIMEOUT_MS = 3000
const ANY_ADDRESS = "https://example.com/"
const CHECK_INTERVAL_MS = 10_000

type Hop = { type: "DIRECT" } | { type: "PROXY" | "SOCKS"; hostname: string; port: number }

const CONNECT_TIMEOUT_MS = 15_000

/**
 * Does nothing if the user has set a proxy in the environment. `onProxyFound` is called if the system's proxy is switched
 * on after the start.
 */
export async function followSystemProxy(
  resolve: Resolve,
  onProxyFound: (address: string) => void,
  environment = process.env
) {
  if (proxyFor("http", environment) || proxyFor("https", environment)) return
  if (await relaySystemProxy(resolve, environment)) return
  const timer = setInterval(() => {
    relaySystemProxy(resolve, environment).then(
      (relay) => {
        if (!relay) return
        clearInterval(timer)
        onProxyFound(proxyFor("http", environment))
      },
      logFailure("main", "failed to follow the system's proxy")
    )
  }, CHECK_INTERVAL_MS).unref()
}

/** Starts the relay and sets the variables. Returns undefined if the system has no proxy. */
export async function relaySystemProxy(resolve: Resolve, environment = process.env) {
  let hasProxy = false
  const lookup = resolve(ANY_ADDRESS).then((route) => {
    hasProxy = parseRoute(route)[0]?.type !== "DIRECT"
  })
  await resolvesWithin(SEARCH_TIMEOUT_MS, lookup)
  if (!hasProxy) return undefined

  const relay = createServer((request, response) => {
    forwardRequest(request, response, resolve).catch((error) => response.writeHead(statusOf(error)).end())
  })
  relay.on("connect", (request, client, head) => {
    client.on("error", () => client.destroy())
    relayConnection(request, client, head, resolve).catch((error) => {
      const status = statusOf(error)
      client.end(`HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\n\r\n`)
    })
  })
  relay.listen(0, "127.0.0.1").unref()
  await once(relay, "listening")
  const address = `http://127.0.0.1:${(relay.address() as AddressInfo).port}`
  setProxyVariables(address, environment)
  return relay
}

/** The proxy's own refusal, such as 407 if it wants a password, so that programs can tell the user why. */
class ProxyRefusal extends Error {
  readonly status: number

  constructor(path: string, status: number) {
    super(`The proxy refuses ${path} with ${status}`)
    this.status = status
  }
}

const statusOf = (error: unknown) => (error instanceof ProxyRefusal ? error.status : 502)

/** Answers a CONNECT request, with which programs open an encrypted connection. */
async function relayConnection({ url = "" }: IncomingMessage, client: Duplex, head: Buffer, resolve: Resolve) {
  const { hostname, port } = new URL(`https://${url}`)
  const server = await tryHops(await resolve(`https://${url}/`), (hop) => tunnel(hop, hostname, Number(port) || 443))
  server.on("error", () => client.destroy()).on("close", () => client.destroy())
  client.on("close", () => server.destroy())
  client.write("HTTP/1.1 200 Connection Established\r\n\r\n")
  server.write(head)
  server.pipe(client).pipe(server)
}

/** Forwards an unencrypted request. A proxy expects the full URL in it, and a server only the path. */
async function forwardRequest(request: IncomingMessage, response: ServerResponse, resolve: Resolve) {
  const url = new URL(request.url ?? "")
  const { socket, path } = await tryHops(await resolve(url.href), async (hop) =>
    hop.type === "PROXY"
      ? { socket: await dial(hop.hostname, hop.port), path: url.href }
      : { socket: await tunnel(hop, url.hostname, Number(url.port) || 80), path: url.pathname + url.search }
  )
  // The connection isn't reused.
  const headers = { ...request.headers, connection: "close" }
  const outgoingRequest = sendRequest({ createConnection: () => socket, method: request.method, headers, path })
  outgoingRequest.on("response", (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers)
    // If the answer breaks off, the program must not wait for the rest.
    answer.on("error", () => response.destroy()).pipe(response)
  })
  outgoingRequest.on("error", () => response.destroy())
  response.on("close", () => outgoingRequest.destroy())
  request.pipe(outgoingRequest)
}

async function tryHops<Result>(route: string, attempt: (hop: Hop) => Promise<Result>) {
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

/** Skips proxies of unsupported types. If nothing is left, the connection is direct. */
export function parseRoute(text: string): Hop[] {
  const hops = text.split(";").flatMap((part): Hop[] => {
    const [, kind = "", address] = /^\s*(\w+)(?:\s+(\S+))?\s*$/.exec(part) ?? []
    if (kind === "DIRECT") return [{ type: "DIRECT" }]
    const type = kind === "PROXY" || kind === "HTTP" ? "PROXY" : /^SOCKS5?$/.test(kind) ? "SOCKS" : undefined
    const url = URL.parse(`http://${address}`)
    return type && address && url
      ? [{ type, hostname: withoutBrackets(url.hostname), port: Number(url.port) || 80 }]
      : []
  })
  return hops.length > 0 ? hops : [{ type: "DIRECT" }]
}

/** Opens a connection to the server, through the proxy if there is one. */
function tunnel(hop: Hop, hostname: string, port: number) {
  if (hop.type === "DIRECT") return dial(withoutBrackets(hostname), port)
  return hop.type === "PROXY"
    ? connectThroughProxy(hop, `${hostname}:${port}`)
    : connectThroughSocks(hop, withoutBrackets(hostname), port)
}

async function dial(hostname: string, port: number) {
  const socket = connect(port, hostname)
  await onceInTime(socket, "connect")
  return socket
}

/** Waits for an event. After a time-out or an error, destroys the emitter. */
async function onceInTime(emitter: Socket | ClientRequest, event: string): Promise<unknown[]> {
  try {
    return await once(emitter, event, { signal: AbortSignal.timeout(CONNECT_TIMEOUT_MS) })
  } catch (error) {
    // A request that is destroyed emits another error, which would be an uncaught exception.
    emitter.on("error", () => undefined).destroy()
    throw error
  }
}

async function connectThroughProxy(proxy: { hostname: string; port: number }, path: string) {
  const connectRequest = sendRequest({ ...proxy, method: "CONNECT", path, headers: { host: path }, agent: false }).end()
  const [answer, socket] = (await onceInTime(connectRequest, "connect")) as [IncomingMessage, Socket]
  const { statusCode = 502 } = answer
  if (statusCode === 200) return socket
  socket.destroy()
  throw new ProxyRefusal(path, statusCode)
}

const SOCKS_VERSION = 5
const NO_PASSWORD = 0
const CONNECT = 1
const RESERVED = 0
const SUCCEEDED = 0
const IPV4 = 1
const HOSTNAME = 3
const IPV6 = 4
const PORT_BYTES = 2

/**
 * Connects with SOCKS 5, without a password. The proxy resolves the name, because this computer's DNS may give a wrong
 * answer.
 */
async function connectThroughSocks(proxy: { hostname: string; port: number }, hostname: string, port: number) {
  const socket = await dial(proxy.hostname, proxy.port)
  const name = Buffer.from(hostname)
  const methods = [NO_PASSWORD]
  socket.write(Buffer.from([SOCKS_VERSION, methods.length, ...methods]))
  const [, method] = await read(socket, 2)
  const address = [HOSTNAME, name.length, ...name, port >> 8, port & 255]
  socket.write(Buffer.from([SOCKS_VERSION, CONNECT, RESERVED, ...address]))
  const [, status, , addressType] = method === NO_PASSWORD ? await read(socket, 4) : Buffer.of()
  if (status !== SUCCEEDED) {
    socket.destroy()
    throw new Error(`The proxy refuses ${hostname}`)
  }
  // Skips the address that the proxy uses, which isn't needed.
  const addressBytes = addressType === IPV4 ? 4 : addressType === IPV6 ? 16 : (await read(socket, 1))[0]!
  await read(socket, addressBytes + PORT_BYTES)
  return socket
}

async function read(socket: Socket, length: number): Promise<Buffer> {
  for (;;) {
    const bytes: Buffer | null = socket.read(length)
    if (bytes) return bytes
    await onceInTime(socket, "readable")
    if (socket.readableEnded) throw new Error("The proxy has closed the connection")
  }
}

/** Removes the brackets around an IPv6 address. */
const withoutBrackets = (hostname: string) => hostname.replace(/^\[|\]$/g, "")

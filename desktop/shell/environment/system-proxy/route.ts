// The ways to a server that the system names, and how each is gone.

import { once } from "node:events"
import { type ClientRequest, type IncomingMessage, request } from "node:http"
import { connect, type Socket } from "node:net"

export type Hop = { type: "DIRECT" } | { type: "PROXY" | "SOCKS"; hostname: string; port: number }

const CONNECT_LIMIT_MS = 15_000

/** What we can't speak is left out. Without anything else, the way is direct. */
export function parseRoute(text: string): Hop[] {
  const hops = text.split(";").flatMap((part): Hop[] => {
    const [, kind = "", address] = /^\s*(\w+)(?:\s+(\S+))?\s*$/.exec(part) ?? []
    if (kind === "DIRECT") return [{ type: "DIRECT" }]
    const type = kind === "PROXY" || kind === "HTTP" ? "PROXY" : /^SOCKS5?$/.test(kind) ? "SOCKS" : undefined
    const url = URL.parse(`http://${address}`)
    return type && address && url ? [{ type, hostname: bare(url.hostname), port: Number(url.port) || 80 }] : []
  })
  return hops.length > 0 ? hops : [{ type: "DIRECT" }]
}

/** A connection that ends at the server, through the proxy if there is one. */
export function tunnel(hop: Hop, hostname: string, port: number) {
  if (hop.type === "DIRECT") return dial(bare(hostname), port)
  return hop.type === "PROXY" ? throughProxy(hop, `${hostname}:${port}`) : throughSocks(hop, bare(hostname), port)
}

export async function dial(hostname: string, port: number) {
  const socket = connect(port, hostname)
  await inTime(socket, "connect")
  return socket
}

/** Else an emitter that keeps silent, or fails, is closed. */
async function inTime(emitter: Socket | ClientRequest, event: string): Promise<unknown[]> {
  try {
    return await once(emitter, event, { signal: AbortSignal.timeout(CONNECT_LIMIT_MS) })
  } catch (error) {
    emitter.destroy()
    throw error
  }
}

async function throughProxy(proxy: { hostname: string; port: number }, path: string) {
  const asked = request({ ...proxy, method: "CONNECT", path, headers: { host: path }, agent: false }).end()
  const [answer, socket] = (await inTime(asked, "connect")) as [IncomingMessage, Socket]
  if (answer.statusCode === 200) return socket
  socket.destroy()
  throw new Error(`The proxy refuses ${path} with ${answer.statusCode}`)
}

/** Version 5 without a password. The proxy looks the name up, as this computer may get a wrong answer. */
async function throughSocks(proxy: { hostname: string; port: number }, hostname: string, port: number) {
  const socket = await dial(proxy.hostname, proxy.port)
  const name = Buffer.from(hostname)
  socket.write(Buffer.from([5, 1, 0]))
  const greeting = await read(socket, 2)
  socket.write(Buffer.from([5, 1, 0, 3, name.length, ...name, port >> 8, port & 255]))
  const [, status, , kind] = greeting[1] === 0 ? await read(socket, 4) : [0, 1]
  if (status !== 0) {
    socket.destroy()
    throw new Error(`The proxy refuses ${hostname}`)
  }
  // The address at its other end, which nobody needs.
  const length = kind === 1 ? 4 : kind === 4 ? 16 : (await read(socket, 1))[0]!
  await read(socket, length + 2)
  return socket
}

async function read(socket: Socket, length: number): Promise<Buffer> {
  for (;;) {
    const bytes: Buffer | null = socket.read(length)
    if (bytes) return bytes
    await inTime(socket, "readable")
    if (socket.readableEnded) throw new Error("The proxy has closed the connection")
  }
}

/** An IPv6 address in an address has brackets. */
const bare = (hostname: string) => hostname.replace(/^\[|\]$/g, "")

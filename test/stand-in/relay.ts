// A relay between a page and a server that simulates network faults.

import { once } from "node:events"
import { createServer, request as forward, type IncomingMessage, type ServerResponse } from "node:http"
import { type AddressInfo, connect } from "node:net"
import type { Duplex } from "node:stream"
import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"

export interface RelayedRequest {
  readonly method: string
  readonly url: string
  readonly authorization: string | undefined
  isOpen: boolean
  /** Set as soon as there is an answer. */
  status?: number | undefined
}

export type Relay = Effect.Success<ReturnType<typeof startRelay>>

/** `target` is called for each request, because a restarted server has another port. */
export const startRelay = Effect.fn("startRelay")(function* (target: () => string) {
  const requests: RelayedRequest[] = []
  const frozen = new WeakSet<ServerResponse>()
  const open = new Set<ServerResponse>()
  let isCut = false
  let packetBytes = Infinity

  const pass = async (answer: IncomingMessage, response: ServerResponse) => {
    if (!frozen.has(response)) response.writeHead(answer.statusCode ?? 502, answer.headers).flushHeaders()
    for await (const bytes of answer as AsyncIterable<Buffer>) {
      for (let at = 0; at < bytes.length && !frozen.has(response);) {
        response.write(bytes.subarray(at, (at += packetBytes)))
        if (packetBytes !== Infinity) await sleep(1)
      }
    }
    if (!frozen.has(response)) response.end()
  }

  const server = createServer((request, response) => {
    if (isCut) return void request.socket.destroy()
    const { method = "GET", url = "/", headers } = request
    const entry: RelayedRequest = { method, url, authorization: headers.authorization, isOpen: true }
    const breakOff = () => frozen.has(response) || response.destroy()
    const upstream = forward(new URL(url, target()), { method, headers, agent: false }, (answer) => {
      entry.status = answer.statusCode
      pass(answer, response).catch(breakOff)
    })
    requests.push(entry)
    open.add(response)
    response.once("close", () => {
      entry.isOpen = false
      open.delete(response)
      upstream.destroy()
    })
    request.pipe(upstream.on("error", breakOff))
  })

  const sockets = new Set<Duplex>()
  server.on("upgrade", ({ method = "GET", url = "/", headers }, socket) => {
    if (isCut) return void socket.destroy()
    const entry = { method, url, authorization: headers.authorization, isOpen: true }
    const { hostname, port } = new URL(target())
    const upstream = connect(Number(port), hostname)
    const lines = Object.entries(headers).map(([name, value]) => `${name}: ${String(value)}\r\n`)
    upstream.write(`${method} ${url} HTTP/1.1\r\n${lines.join("")}\r\n`)
    requests.push(entry)
    sockets.add(socket)
    socket.once("close", () => {
      entry.isOpen = false
      sockets.delete(socket)
      upstream.destroy()
    })
    for (const end of [socket, upstream]) end.on("error", () => socket.destroy())
    socket.pipe(upstream).pipe(socket)
  })

  const breakAll = () => {
    server.closeAllConnections()
    for (const socket of sockets) socket.destroy()
  }

  yield* Effect.acquireRelease(
    Effect.promise(() => once(server.listen(0, "127.0.0.1"), "listening")),
    () =>
      Effect.sync(() => {
        server.close()
        breakAll()
      })
  )

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests: requests as readonly RelayedRequest[],
    /** Breaks all connections, and every new one until `mend` is called. */
    cut() {
      isCut = true
      breakAll()
    },
    mend() {
      isCut = false
    },
    /** The open connections stay open but carry no more data, as after the computer has slept. New ones work. */
    freeze() {
      for (const response of open) frozen.add(response)
    },
    /** Sends answers in packets of this size, which splits lines and characters. */
    split(bytes: number) {
      packetBytes = bytes
    }
  }
})

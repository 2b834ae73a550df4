// A terminal on a websocket: text frames are output and input, a binary frame that begins with 0 tells a position.

import type { WebSocket } from "ws"
import { type Subscriber, type Terminal } from "#server/project/pty/terminal.ts"

const pauseAboveBytes = 1024 * 1024
const resumeBelowBytes = 256 * 1024
/** How long a client that reads nothing may hold up the program and all other clients. */
const maxStallMs = 5000

export const serveTerminal = (socket: WebSocket, terminal: Terminal, cursor: number) => {
  let stall: NodeJS.Timeout | undefined

  const send = (frame: string | Buffer) => {
    if (socket.readyState !== socket.OPEN) return
    socket.send(frame, sent)
    if (stall !== undefined || socket.bufferedAmount <= pauseAboveBytes) return
    terminal.hold(subscriber)
    // It connects again with its cursor. A close frame would only wait behind all that it doesn't read.
    stall = setTimeout(() => socket.terminate(), maxStallMs)
  }

  const sent = () => {
    if (stall === undefined) return
    if (socket.bufferedAmount >= resumeBelowBytes) return void stall.refresh()
    forgetStall()
    terminal.release(subscriber)
  }

  const forgetStall = () => {
    clearTimeout(stall)
    stall = undefined
  }

  const subscriber: Subscriber = {
    onPosition: (cursor) => send(Buffer.from(`\0${JSON.stringify({ cursor })}`)),
    onOutput: send,
    // After this code, and no other, clients don't connect again.
    onEnd: () => socket.close(1000)
  }

  socket.on("message", (input: Buffer) => terminal.write(input))
  socket.once("close", () => {
    forgetStall()
    terminal.detach(subscriber)
  })
  terminal.attach(subscriber, cursor)
}

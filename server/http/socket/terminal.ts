// A terminal on a websocket: text frames are output and input, a binary frame that begins with 0 tells a position.
// A page can't read slowly, so it asks for receipts: frames of the one byte 1, which it returns when it has got that far.

import type { WebSocket } from "ws"
import type { Subscriber, Terminal } from "#server/project/pty/terminal.ts"

const pauseAboveBytes = 1024 * 1024
const resumeBelowBytes = 256 * 1024
/** How long a client that reads nothing may hold up the program and all other clients. */
const maxStallMs = 5000
const receipt = Buffer.of(1)
/** Together they bound what a page still has to draw after Ctrl+C. */
const receiptEveryLength = 16 * 1024
const maxOpenReceipts = 4

interface Client {
  readonly cursor: number
  readonly returnsReceipts: boolean
}

export function serveTerminal(socket: WebSocket, terminal: Terminal, { cursor, returnsReceipts }: Client) {
  let stall: NodeJS.Timeout | undefined
  let lengthSinceReceipt = 0
  let openReceipts = 0
  const isBehind = (maxBytes: number) => socket.bufferedAmount > maxBytes || openReceipts >= maxOpenReceipts

  const send = (frame: string | Buffer) => {
    if (socket.readyState !== socket.OPEN) return
    socket.send(frame, sent)
    if (stall !== undefined || !isBehind(pauseAboveBytes)) return
    terminal.hold(subscriber)
    // It connects again with its cursor. A close frame would only wait behind all that it doesn't read.
    stall = setTimeout(() => socket.terminate(), maxStallMs)
  }

  const sendOutput = (text: string) => {
    send(text)
    lengthSinceReceipt += text.length
    if (!returnsReceipts || lengthSinceReceipt < receiptEveryLength) return
    lengthSinceReceipt = 0
    openReceipts++
    send(receipt)
  }

  const sent = () => {
    if (stall === undefined) return
    if (isBehind(resumeBelowBytes)) return void stall.refresh()
    forgetStall()
    terminal.release(subscriber)
  }

  const forgetStall = () => {
    clearTimeout(stall)
    stall = undefined
  }

  const subscriber: Subscriber = {
    onPosition: (cursor) => send(Buffer.from(`\0${JSON.stringify({ cursor })}`)),
    onOutput: sendOutput,
    // After this code, and no other, clients don't connect again.
    onEnd: () => socket.close(1000)
  }

  socket.on("message", (input: Buffer, isBinary) => {
    if (!isBinary || openReceipts === 0 || !input.equals(receipt)) return terminal.write(input)
    openReceipts--
    sent()
  })
  socket.once("close", () => {
    forgetStall()
    terminal.detach(subscriber)
  })
  terminal.attach(subscriber, cursor)
}

// Connects a terminal to a WebSocket. Text frames are input and output, a binary frame that begins with 0 contains a
// position. A page can't slow down its reading, so it can request receipts: frames with the single byte 1, which it
// returns when it has processed everything before.

import type { WebSocket } from "ws"
import type { Subscriber, Terminal } from "#server/project/pty/terminal.ts"

const pauseAboveBytes = 1024 * 1024
const resumeBelowBytes = 256 * 1024
/** How long a client that has stopped reading may block the program and all other clients. */
const maxStallMs = 5000
const receipt = Buffer.of(1)
/** Together, these limit the output that a page still has to draw after Ctrl+C. */
const receiptEveryLength = 16 * 1024
const maxOpenReceipts = 4

interface Client {
  readonly cursor: number
  readonly returnsReceipts: boolean
}

export function serveTerminal(socket: WebSocket, terminal: Terminal, { cursor, returnsReceipts }: Client) {
  let stallTimer: NodeJS.Timeout | undefined
  let lengthSinceReceipt = 0
  let openReceipts = 0
  const isBehind = (maxBytes: number) => socket.bufferedAmount > maxBytes || openReceipts >= maxOpenReceipts

  const send = (frame: string | Buffer) => {
    if (socket.readyState !== socket.OPEN) return
    socket.send(frame, onSent)
    if (stallTimer !== undefined || !isBehind(pauseAboveBytes)) return
    terminal.hold(subscriber)
    // The client will reconnect with its cursor. A close frame would only queue behind the unread output.
    stallTimer = setTimeout(() => socket.terminate(), maxStallMs)
  }

  const sendOutput = (text: string) => {
    send(text)
    lengthSinceReceipt += text.length
    if (!returnsReceipts || lengthSinceReceipt < receiptEveryLength) return
    lengthSinceReceipt = 0
    openReceipts++
    send(receipt)
  }

  const onSent = () => {
    if (stallTimer === undefined) return
    if (isBehind(resumeBelowBytes)) return void stallTimer.refresh()
    endStall()
    terminal.release(subscriber)
  }

  const endStall = () => {
    clearTimeout(stallTimer)
    stallTimer = undefined
  }

  const subscriber: Subscriber = {
    onPosition: (cursor) => send(Buffer.from(`\0${JSON.stringify({ cursor })}`)),
    onOutput: sendOutput,
    // Clients don't reconnect after this code.
    onEnd: () => socket.close(1000)
  }

  socket.on("message", (input: Buffer, isBinary) => {
    if (!isBinary || openReceipts === 0 || !input.equals(receipt)) return terminal.write(input)
    openReceipts--
    onSent()
  })
  socket.once("close", () => {
    endStall()
    terminal.detach(subscriber)
  })
  terminal.attach(subscriber, cursor)
}

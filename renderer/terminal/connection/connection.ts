// Keeps one view connected to its pseudo-terminal, so that no output is lost or shown twice.
// The terminal is alive, gone or unknown: only the server's own word makes it gone, and all else is tried again.

import { isRecord, parseJson } from "#common/json.ts"

/** "exited": its program has ended. "missing": the server doesn't know it, as after a restart. */
export type Gone = "exited" | "missing"

export type ConnectionStatus =
  | { kind: "connecting" }
  | { kind: "open" }
  | { kind: "waiting"; cause: unknown }
  | { kind: Gone }

export type Socket = EventTarget & Pick<WebSocket, "send" | "close">

/** Both reject when the answer is not known. */
export interface Remote {
  /** A socket that brings the output after the cursor. */
  dial(cursor: number): Promise<(() => Socket) | "missing">
  probe(): Promise<Gone | "running">
}

export interface ConnectionOptions {
  remote: Remote
  /** How much of the output the screen shows already. -1 asks for nothing old. */
  cursor: number
  /** Calls `done` when the text and all before it has been processed. */
  write(text: string, done?: () => void): void
  /** Told in order with the output: whether the text that is processed next is old. */
  onReplay(isReplaying: boolean): void
  onStatus(status: ConnectionStatus): void
}

interface Link {
  socket: Socket
  isOpen: boolean
  listening: AbortController
}

const NORMAL_CLOSE = 1000
/** For a server that doesn't say where its replay ends. */
const REPLAY_MS = 1000
/** The first byte of a binary frame. A receipt is sent back once the output before it has been processed. */
const FRAME = { position: 0, receipt: 1 }

export function connect({ remote, write, onReplay, onStatus, ...options }: ConnectionOptions) {
  let { cursor } = options
  let tries = 0
  let isClosed = false
  let current: Link | undefined
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let replayTimer: ReturnType<typeof setTimeout> | undefined

  void attempt(false)

  async function attempt(probeFirst: boolean) {
    try {
      const state = probeFirst ? await remote.probe() : "running"
      if (isClosed) return
      const answer = state === "running" ? await remote.dial(cursor) : state
      if (isClosed) return
      if (typeof answer === "string") onStatus({ kind: answer })
      else listen(answer())
    } catch (error) {
      if (!isClosed) retry(error)
    }
  }

  function retry(cause: unknown) {
    retryTimer = setTimeout(() => attempt(true), Math.min(250 * 2 ** tries++, 4000))
    onStatus({ kind: "waiting", cause })
  }

  function listen(socket: Socket) {
    const link: Link = (current = { socket, isOpen: false, listening: new AbortController() })
    const on = (type: string, listener: (event: Event) => void) =>
      socket.addEventListener(type, listener, { signal: link.listening.signal })

    on("open", () => {
      link.isOpen = true
      tries = 0
      write("", () => onReplay(true))
      replayTimer = setTimeout(endReplay, REPLAY_MS)
      onStatus({ kind: "open" })
    })
    on("message", (event) => event instanceof MessageEvent && receive(event.data, socket))
    on("close", (event) => {
      drop()
      const code = event instanceof CloseEvent ? event.code : undefined
      if (code === NORMAL_CLOSE) onStatus({ kind: "exited" })
      else retry(new Error(`The terminal's socket closed with code ${code}`))
    })
  }

  function receive(data: unknown, socket: Socket) {
    if (typeof data === "string") {
      write(data)
      cursor = Math.max(cursor, 0) + data.length
      return
    }
    if (!(data instanceof ArrayBuffer)) return
    const frame = new Uint8Array(data)
    if (frame[0] === FRAME.receipt) return write("", () => current?.socket === socket && socket.send(frame))
    const position = positionIn(frame)
    // Another position than ours begins a replay, of which the server no longer holds the start.
    if (position === cursor) endReplay()
    cursor = position ?? cursor
  }

  function endReplay() {
    clearTimeout(replayTimer)
    write("", () => onReplay(false))
  }

  function drop() {
    clearTimeout(replayTimer)
    current?.listening.abort()
    current?.socket.close(NORMAL_CLOSE)
    current = undefined
  }

  return {
    /** The position behind the last output that was received, in UTF-16 units. */
    cursor: () => cursor,
    /** Dropped without an open socket: keys that arrive late may meet another program than they were meant for. */
    send(input: string | Uint8Array<ArrayBuffer>) {
      if (current?.isOpen) current.socket.send(input)
    },
    close() {
      isClosed = true
      clearTimeout(retryTimer)
      drop()
    }
  }
}

function positionIn(frame: Uint8Array) {
  const said = frame[0] === FRAME.position && parseJson(new TextDecoder().decode(frame.subarray(1)))
  const cursor = isRecord(said) && said["cursor"]
  return typeof cursor === "number" && Number.isSafeInteger(cursor) && cursor >= 0 ? cursor : undefined
}

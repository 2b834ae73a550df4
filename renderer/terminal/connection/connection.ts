// Keeps one view connected to its pseudo-terminal, so that no output is lost or shown twice.
// The terminal is alive, gone or unknown: only the server's own word makes it gone, and all else is tried again.

import { isRecord, parseJson } from "#common/json.ts"

/** "exited": its program has ended. "missing": the server doesn't know it, as after a restart. */
type Gone = "exited" | "missing"

export type ConnectionStatus =
  | { kind: "connecting" }
  | { kind: "open" }
  | { kind: "waiting"; cause: unknown; tries: number }
  | { kind: Gone }

type Input = string | Uint8Array<ArrayBuffer>

type Socket = EventTarget & Pick<WebSocket, "send" | "close">

/** Both reject when the answer is not known. */
export interface Remote {
  /** A socket that brings the output after the cursor. */
  dial(cursor: number): Promise<(() => Socket) | "missing">
  probe(): Promise<Gone | "running">
}

interface ConnectionOptions {
  remote: Remote
  /** The server has just started it, and need not be asked whether it is still there. */
  isNew: boolean
  /** How much of the output the screen shows already. -1 asks for nothing old. */
  cursor: number
  /** Calls `done` when the text and all before it has been processed. */
  write(text: string, done?: () => void): void
  /** Told in order with the output: whether the text that is processed next is old. */
  onReplay(isReplaying: boolean): void
  onStatus(status: ConnectionStatus): void
  /** Told once for each time without a socket. */
  onTextLost(): void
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
/** Arrow keys, the mouse and answers to a program. A paste begins like them, but is text. */
// oxlint-disable-next-line no-control-regex -- control characters are what it looks for
const NO_TEXT = /^\x1b(?!\[200~)/

export function connect({ remote, write, onReplay, onStatus, onTextLost, ...options }: ConnectionOptions) {
  let { cursor } = options
  let tries = 0
  /** Typed while the first socket opens. After a failure keys could meet another program than they were meant for. */
  let typedAhead: Input[] | undefined = []
  let hasToldLoss = false
  let current: Link | undefined
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let replayTimer: ReturnType<typeof setTimeout> | undefined
  const closing = new AbortController()
  const { signal } = closing

  void attempt(!options.isNew)

  async function attempt(probeFirst: boolean) {
    try {
      const state = probeFirst ? await remote.probe() : "running"
      if (signal.aborted) return
      const answer = state === "running" ? await remote.dial(cursor) : state
      if (signal.aborted) return
      if (typeof answer === "string") onStatus({ kind: answer })
      else listen(answer())
    } catch (error) {
      if (!signal.aborted) retry(error)
    }
  }

  function retry(cause: unknown) {
    retryTimer = setTimeout(() => attempt(true), Math.min(250 * 2 ** tries++, 4000))
    onStatus({ kind: "waiting", cause, tries })
    endTypeAhead()
  }

  function listen(socket: Socket) {
    const link: Link = (current = { socket, isOpen: false, listening: new AbortController() })
    const on = (type: string, listener: (event: Event) => void) =>
      socket.addEventListener(type, listener, { signal: link.listening.signal })

    on("open", () => {
      link.isOpen = true
      tries = 0
      hasToldLoss = false
      endTypeAhead()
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
    if (frame[0] === FRAME.receipt) return returnReceipt(socket)
    const position = positionIn(frame)
    // Another position than ours begins a replay, of which the server no longer holds the start.
    if (position === cursor) endReplay()
    cursor = position ?? cursor
  }

  function returnReceipt(socket: Socket) {
    // A server that asks for receipts also says where its replay ends, however long that takes on a slow line.
    clearTimeout(replayTimer)
    if (!document.hidden)
      return write("", () => current?.socket === socket && socket.send(Uint8Array.of(FRAME.receipt)))
    // A hidden page's timers are slowed, and the program would have to wait for them. The server keeps its output.
    drop()
    typedAhead = []
    onStatus({ kind: "connecting" })
    document.addEventListener("visibilitychange", () => attempt(false), { once: true, signal })
  }

  function send(input: Input) {
    if (current?.isOpen) return current.socket.send(input)
    if (typedAhead) return void typedAhead.push(input)
    if (hasToldLoss || typeof input !== "string" || NO_TEXT.test(input)) return
    hasToldLoss = true
    onTextLost()
  }

  function endTypeAhead() {
    const inputs = typedAhead ?? []
    typedAhead = undefined
    inputs.forEach(send)
  }

  function endReplay() {
    clearTimeout(replayTimer)
    write("", () => onReplay(false))
  }

  function drop() {
    clearTimeout(replayTimer)
    if (!current) return
    const { socket, isOpen, listening } = current
    current = undefined
    listening.abort()
    if (isOpen) socket.close(NORMAL_CLOSE)
    // The browser complains in the console about a socket that is closed before it is open.
    else socket.addEventListener("open", () => socket.close(NORMAL_CLOSE))
  }

  return {
    /** The position behind the last output that was received, in UTF-16 units. */
    cursor: () => cursor,
    send,
    close() {
      closing.abort()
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

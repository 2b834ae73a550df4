// Keeps a view connected to its pseudo-terminal without losing or repeating output. Only the server's answer can tell
// that a terminal is gone; after any other failure, the connection is retried.

import { isRecord, parseJson } from "#common/json.ts"

/** "exited": its program has ended. "missing": the server doesn't know the terminal, for example after a restart. */
type EndStatus = "exited" | "missing"

export type ConnectionStatus =
  | { kind: "connecting" }
  | { kind: "open" }
  | { kind: "waiting"; cause: unknown; tries: number }
  | { kind: EndStatus }

type Input = string | Uint8Array<ArrayBuffer>

type Socket = EventTarget & Pick<WebSocket, "send" | "close">

/** Both reject if the terminal's state is unknown. */
export interface Remote {
  /** Returns a function that opens a socket for the output after the cursor. */
  dial(cursor: number): Promise<(() => Socket) | "missing">
  probe(): Promise<EndStatus | "running">
}

interface ConnectionOptions {
  remote: Remote
  /** The server has just started the terminal, so it need not be asked whether it still exists. */
  isNew: boolean
  /** Position up to which the screen already shows the output. -1 requests no old output. */
  cursor: number
  /** Calls `done` once the text and everything before it has been processed. */
  write(text: string, done?: () => void): void
  /** Called in order with the output: whether the text that follows is replayed. */
  onReplay(isReplaying: boolean): void
  onStatus(status: ConnectionStatus): void
  /** Called once per interruption, if typed text could not be sent. */
  onTextLost(): void
}

interface Link {
  socket: Socket
  isOpen: boolean
  listening: AbortController
}

const NORMAL_CLOSE = 1000
/** Assumed length of a replay, for servers that don't mark its end. */
const REPLAY_MS = 1000
/** The first byte of a binary frame. A receipt is returned once the output before it has been processed. */
const FRAME = { position: 0, receipt: 1 }
/** Matches arrow keys, mouse reports and answers to a program. A paste begins like them, but is text. */
// oxlint-disable-next-line no-control-regex -- control characters are what it looks for
const NON_TEXT_INPUT = /^\x1b(?!\[200~)/

export function connectTerminal({ remote, write, onReplay, onStatus, onTextLost, ...options }: ConnectionOptions) {
  let { cursor } = options
  let tries = 0
  /**
   * Typed while the first socket opens. After a failure it is dropped: it could reach another program than intended.
   */
  let typedAhead: Input[] | undefined = []
  let hasReportedLoss = false
  let currentLink: Link | undefined
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let replayTimer: ReturnType<typeof setTimeout> | undefined
  const closing = new AbortController()
  const { signal } = closing

  void connect(!options.isNew)

  async function connect(probeFirst: boolean) {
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
    retryTimer = setTimeout(() => connect(true), Math.min(250 * 2 ** tries++, 4000))
    onStatus({ kind: "waiting", cause, tries })
    endTypeAhead()
  }

  function listen(socket: Socket) {
    const link: Link = (currentLink = { socket, isOpen: false, listening: new AbortController() })
    const on = (type: string, listener: (event: Event) => void) =>
      socket.addEventListener(type, listener, { signal: link.listening.signal })

    on("open", () => {
      link.isOpen = true
      tries = 0
      hasReportedLoss = false
      endTypeAhead()
      write("", () => onReplay(true))
      replayTimer = setTimeout(endReplay, REPLAY_MS)
      onStatus({ kind: "open" })
    })
    on("message", (event) => event instanceof MessageEvent && receive(event.data, socket))
    on("close", (event) => {
      disconnect()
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
    // A position other than ours begins a replay of which the server no longer has the start.
    if (position === cursor) endReplay()
    cursor = position ?? cursor
  }

  function returnReceipt(socket: Socket) {
    // A server that requests receipts also marks the end of its replay, however long that takes on a slow line.
    clearTimeout(replayTimer)
    if (!document.hidden)
      return write("", () => currentLink?.socket === socket && socket.send(Uint8Array.of(FRAME.receipt)))
    // A hidden page's timers are throttled, and the program would have to wait for its receipts. So the page
    // disconnects until it is visible again, while the server keeps the output.
    disconnect()
    typedAhead = []
    onStatus({ kind: "connecting" })
    document.addEventListener("visibilitychange", () => connect(false), { once: true, signal })
  }

  function send(input: Input) {
    if (currentLink?.isOpen) return currentLink.socket.send(input)
    if (typedAhead) return void typedAhead.push(input)
    if (hasReportedLoss || typeof input !== "string" || NON_TEXT_INPUT.test(input)) return
    hasReportedLoss = true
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

  function disconnect() {
    clearTimeout(replayTimer)
    if (!currentLink) return
    const { socket, isOpen, listening } = currentLink
    currentLink = undefined
    listening.abort()
    if (isOpen) socket.close(NORMAL_CLOSE)
    // The browser logs an error if a socket is closed before it is open.
    else socket.addEventListener("open", () => socket.close(NORMAL_CLOSE))
  }

  return {
    /** The position after the last received output, in UTF-16 units. */
    cursor: () => cursor,
    send,
    close() {
      closing.abort()
      clearTimeout(retryTimer)
      disconnect()
    }
  }
}

function positionIn(frame: Uint8Array) {
  const message = frame[0] === FRAME.position && parseJson(new TextDecoder().decode(frame.subarray(1)))
  const cursor = isRecord(message) && message["cursor"]
  return typeof cursor === "number" && Number.isSafeInteger(cursor) && cursor >= 0 ? cursor : undefined
}

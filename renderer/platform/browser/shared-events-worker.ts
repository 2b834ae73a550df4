// Reads the event streams of the agent servers for all tabs, over one connection per server.

export interface StreamRequest {
  readonly url: string
  readonly headers: [string, string][]
}

/** Bytes of the stream and, as the last message, the reason why it has ended. */
export type StreamMessage = Uint8Array<ArrayBuffer> | string

/** Why a tab stops reading. No other tab should join a stream that has become silent. */
export type StreamEnd = "left" | "silent"

interface Stream {
  readonly readers: Set<MessagePort>
  readonly connection: AbortController
  /** The first event. It confirms the connection, so every reader gets it first, even one that joins later. */
  firstEvent: string
}

const streams = new Map<string, Stream>()

addEventListener("connect", (event) => {
  const port = (event as MessageEvent).ports[0]!
  port.onmessage = ({ data }: MessageEvent<StreamRequest>) => {
    const leave = joinStream(port, data)
    port.onmessage = ({ data }: MessageEvent<StreamEnd>) => leave(data)
  }
})

function joinStream(port: MessagePort, request: StreamRequest) {
  const key = JSON.stringify(request)
  const stream = streams.get(key) ?? openStream(key, request)
  stream.readers.add(port)
  // The next bytes may start within an event. Parsers ignore the rest of it, which has no field name.
  if (stream.firstEvent) send(port, new TextEncoder().encode(stream.firstEvent))

  return (end: StreamEnd) => {
    stream.readers.delete(port)
    if (end === "silent" || stream.readers.size === 0) forgetStream(key, stream)
    if (stream.readers.size === 0) stream.connection.abort()
  }
}

function openStream(key: string, { url, headers }: StreamRequest) {
  const stream: Stream = { readers: new Set(), connection: new AbortController(), firstEvent: "" }
  const { signal } = stream.connection
  const broadcast = (message: StreamMessage) => stream.readers.forEach((port) => send(port, message))
  const decoder = new TextDecoder()

  function forwardBytes(bytes: Uint8Array<ArrayBuffer>) {
    if (!stream.firstEvent.endsWith("\n\n"))
      stream.firstEvent = (stream.firstEvent + decoder.decode(bytes, { stream: true })).replace(/(?<=\n\n).+/s, "")
    broadcast(bytes)
  }

  async function read() {
    const { ok, status, body } = await fetch(url, { headers, signal })
    if (!ok || !body) throw new Error(`The server refused its events: ${status}`)
    await body.pipeTo(new WritableStream({ write: forwardBytes }), { signal })
    throw new Error("The server has closed the stream")
  }

  streams.set(key, stream)
  read().catch((error: unknown) => {
    forgetStream(key, stream)
    broadcast(String(error))
  })
  return stream
}

function forgetStream(key: string, stream: Stream) {
  if (streams.get(key) === stream) streams.delete(key)
}

const send = (port: MessagePort, message: StreamMessage) => port.postMessage(message)

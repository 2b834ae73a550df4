// A scripted model server over real HTTP, for tests, benchmarks and the demo. The path of a request selects the protocol
// of the answer; each protocol has a file in form/.
//
//   const model = yield* startModel
//   model.say("Hello", { call: "read", with: { filePath: "a.txt" } }, ["On", { wait: 200 }, "ly"], { status: 503 })
//
// Each request gets the next reply: one item, or a list of items that are sent in order. The response headers are sent
// with the first item. Requests for a session's title are answered by `title`, and recorded in `titles`.

import { once } from "node:events"
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { setImmediate as breathe, setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import { type WebSocket, WebSocketServer } from "ws"
import { chat } from "#test/stand-in/form/chat.ts"
import { converse } from "#test/stand-in/form/converse.ts"
import { type Counts, type Form, serverSentEvent } from "#test/stand-in/form/form.ts"
import { gemini } from "#test/stand-in/form/gemini.ts"
import { messages } from "#test/stand-in/form/messages.ts"
import { responses } from "#test/stand-in/form/responses.ts"

const forms: readonly Form[] = [chat, converse, gemini, messages, responses]

export type ReplyItem =
  | string
  | { readonly thinking: string; readonly signature?: string }
  | { readonly refusal: string }
  /** A tool call. Arguments given as text are sent unchanged. */
  | { readonly call: string; readonly with?: unknown; readonly id?: string }
  /** Waits for this many milliseconds, or for a promise. */
  | { readonly wait: number | Promise<unknown> }
  | { readonly usage: Counts }
  /** The provider's own finish reason, if it isn't the usual one. */
  | { readonly finish: string }
  /** An error that the provider reports instead of the rest of the answer. */
  | { readonly error: string }
  /** An event that is sent unchanged: an object as JSON, or any text. */
  | { readonly event: unknown }
  /** From here on, the bytes are sent in packets of this size, which splits lines and characters. */
  | { readonly packetBytes: number }
  /**
   * How the answer ends without a proper end: the server sends nothing more, breaks the connection, or closes it
   * without a finish reason.
   */
  | { readonly end: "silence" | "cut" | "early" }

/** An HTTP response that is not a stream. */
export interface Refusal {
  readonly status: number
  readonly headers?: Readonly<Record<string, string>>
  /** An object is sent as JSON, text unchanged. */
  readonly body?: unknown
}

export type Reply = ReplyItem | Refusal | readonly ReplyItem[]

export interface ModelRequest {
  /** When the request arrived, in milliseconds of the monotonic clock. */
  readonly at: number
  readonly url: string
  readonly headers: IncomingHttpHeaders
  readonly body: any
  /** Whether the answer was completed, or the client or the script has closed the connection. */
  readonly end: Promise<"answered" | "hung up">
}

export interface ScriptedModel {
  readonly url: string
  readonly say: (...replies: readonly Reply[]) => void
  /** Removes the remaining replies, and the recorded requests. */
  readonly forget: () => void
  readonly requests: readonly ModelRequest[]
  readonly titles: readonly ModelRequest[]
  /** The agent server asks for a list of models, which this server doesn't have. */
  readonly listRequests: readonly ModelRequest[]
  /** Waits for the request with this index, counted from 0. */
  readonly request: (index: number) => Effect.Effect<ModelRequest>
  title: Reply | ((request: ModelRequest) => Reply)
  /** The reply when the script has no more. */
  otherwise: (request: ModelRequest) => Reply
}

export const startModel = Effect.acquireRelease(
  Effect.promise(() => openModel()),
  ({ close }) => Effect.promise(close)
).pipe(Effect.map(({ model }) => model))

/** For callers without Effect. They must call `close`. */
export async function openModel() {
  const script: Reply[] = []
  const requests: ModelRequest[] = []
  const titles: ModelRequest[] = []
  const listRequests: ModelRequest[] = []
  let arrived = Promise.withResolvers<void>()

  const nextReply = (request: ModelRequest) => {
    if (request.url.endsWith("/models")) {
      listRequests.push(request)
      return { status: 404 }
    }
    if (JSON.stringify(request.body).includes("Generate a title for this conversation")) {
      titles.push(request)
      return typeof model.title === "function" ? model.title(request) : model.title
    }
    requests.push(request)
    arrived.resolve()
    arrived = Promise.withResolvers()
    return script.shift() ?? model.otherwise(request)
  }
  const server = createServer(async (incoming, response) => {
    const request = await receive(incoming, response)
    return answer(request, response, nextReply(request))
  })
  const sockets = new WebSocketServer({
    server,
    // A WebSocket can refuse a request only during its handshake.
    verifyClient({ req: { url = "", headers } }, accept) {
      if (!isRefusal(script[0])) return accept(true)
      const end = Promise.resolve("answered" as const)
      const reply = nextReply({ at: performance.now(), url, headers, body: {}, end }) as Refusal
      accept(false, reply.status, bodyOf(reply), { ...reply.headers })
    }
  }).on("connection", (socket, incoming) =>
    socket.once("message", (message) => {
      const ended = Promise.withResolvers<"answered" | "hung up">()
      socket.once("close", () => ended.resolve("hung up"))
      const { url = "", headers } = incoming
      const body = JSON.parse(String(message))
      const request = { at: performance.now(), url, headers, body, end: ended.promise }
      return answerOver(socket, request, nextReply(request), () => ended.resolve("answered"))
    })
  )
  await once(server.listen(0, "127.0.0.1"), "listening")

  const model: ScriptedModel = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    say: (...replies) => void script.push(...replies),
    forget: () => [script, requests, titles, listRequests].forEach((list) => (list.length = 0)),
    requests,
    titles,
    listRequests,
    request: (index) =>
      Effect.promise(async () => {
        while (requests.length <= index) await arrived.promise
        return requests[index]!
      }),
    title: "A title",
    otherwise: () => ({ status: 400, body: { error: { message: "the script is at its end" } } })
  }
  const close = async () => {
    for (const socket of sockets.clients) socket.terminate()
    server.closeAllConnections()
    await new Promise((closed) => server.close(closed))
  }
  return { model, close }
}

async function receive(incoming: IncomingMessage, response: ServerResponse): Promise<ModelRequest> {
  const at = performance.now()
  const end = new Promise<"answered" | "hung up">((ended) =>
    response.once("close", () => ended(response.writableFinished ? "answered" : "hung up"))
  )
  const chunks: Buffer[] = []
  for await (const chunk of incoming) chunks.push(chunk)
  const { url = "", headers } = incoming
  return { at, url, headers, body: JSON.parse(Buffer.concat(chunks).toString() || "{}"), end }
}

async function answer(request: ModelRequest, response: ServerResponse, reply: Reply) {
  if (isRefusal(reply)) {
    response.writeHead(reply.status, { "content-type": "application/json", ...reply.headers })
    response.end(bodyOf(reply))
    return
  }
  const { contentType = "text/event-stream", frame = serverSentEvent } = formOf(request)
  return sendReply(request, reply, {
    isClosed: () => response.destroyed,
    async send(event, packetBytes) {
      if (!response.headersSent) response.writeHead(200, { "content-type": contentType })
      const bytes = frame(event)
      for (let start = 0; start < bytes.length; start += packetBytes) {
        response.write(bytes.subarray(start, start + packetBytes))
        // Without a pause, several packets would be sent as one.
        if (packetBytes < bytes.length) await breathe()
      }
    },
    end: () => response.end(),
    close: () => response.end(),
    cut: () => response.destroy()
  })
}

const isRefusal = (reply: Reply | undefined): reply is Refusal => typeof reply === "object" && "status" in reply

const bodyOf = ({ status, body = { error: { message: `scripted ${status}` } } }: Refusal) =>
  typeof body === "string" ? body : JSON.stringify(body)

/** Over a WebSocket, each event is a message. The server keeps the connection open after the last one. */
function answerOver(socket: WebSocket, request: ModelRequest, reply: Reply, end: () => void) {
  if (isRefusal(reply)) return socket.send(bodyOf(reply))
  return sendReply(request, reply, {
    isClosed: () => socket.readyState !== socket.OPEN,
    send: async (event) => socket.send(typeof event === "string" ? event : JSON.stringify(event)),
    end,
    close: () => socket.close(),
    cut: () => socket.terminate()
  })
}

const formOf = ({ url }: ModelRequest) => forms.find(({ path }) => path.test(url.split("?")[0]!)) ?? chat

interface Connection {
  readonly isClosed: () => boolean
  readonly send: (event: unknown, packetBytes: number) => Promise<void>
  /** Called when the answer is complete. */
  readonly end: () => void
  readonly close: () => void
  readonly cut: () => void
}

async function sendReply(request: ModelRequest, reply: Exclude<Reply, Refusal>, connection: Connection) {
  const script = (Array.isArray(reply) ? reply : [reply]) as readonly ReplyItem[]
  const counts = script.flatMap((said) => (typeof said === "object" && "usage" in said ? said.usage : []))
  const speaker = formOf(request).answer(request.body, counts.at(-1))
  const id = crypto.randomUUID().slice(0, 8)
  let begin = speaker.begin ?? []
  let calls = 0
  let finish: string | undefined
  let packetBytes = Infinity

  const send = async (events: readonly unknown[]) => {
    for (const event of [...begin, ...events]) await connection.send(event, packetBytes)
    begin = []
  }

  for (const said of script) {
    if (connection.isClosed()) return
    if (typeof said === "string") await send(speaker.text(said))
    else if ("thinking" in said) await send(speaker.thinking(said.thinking, said.signature))
    else if ("refusal" in said) await send(speaker.refusal(said.refusal))
    else if ("wait" in said) {
      const over = typeof said.wait === "number" ? sleep(said.wait, undefined, { ref: false }) : said.wait
      await Promise.race([over, request.end])
    } else if ("finish" in said) finish = said.finish
    else if ("event" in said) await send([said.event])
    else if ("packetBytes" in said) packetBytes = said.packetBytes
    else if ("call" in said) {
      const text = typeof said.with === "string" ? said.with : JSON.stringify(said.with ?? {})
      const pieces = text.match(/.{1,16}/gsu) ?? []
      await send(speaker.call({ name: said.call, id: said.id ?? `call_${id}_${calls++}`, pieces }))
    } else if ("error" in said) {
      await send(speaker.error(said.error))
      return connection.end()
    } else if ("end" in said) {
      if (said.end === "early") connection.close()
      // Gives the socket time to send what has been written.
      if (said.end === "cut") setTimeout(connection.cut, 20)
      return
    }
  }
  await send(speaker.end(finish))
  connection.end()
}

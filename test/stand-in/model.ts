// A scripted model server over real HTTP, for tests, benches and the demo. It speaks streamed Chat Completions.
//
//   const model = yield* startModel
//   model.say("Hello", { call: "read", with: { filePath: "a.txt" } }, ["On", { wait: 200 }, "ly"], { status: 503 })
//
// Each request takes the next reply. A reply is one thing said or a list of them, in order; the headers go out with the
// first one. Requests for a session's title have their own answer and stand apart in `titles`.

import { once } from "node:events"
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from "node:http"
import { type AddressInfo } from "node:net"
import { setImmediate as breathe, setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"

export type Said =
  | string
  | { readonly thinking: string }
  /** A tool call; arguments given as text are sent as they stand. */
  | { readonly call: string; readonly with?: unknown; readonly id?: string }
  /** Milliseconds, or whatever has to happen first. */
  | { readonly wait: number | Promise<unknown> }
  /** In tokens; cached ones are part of the input, thinking is part of the output. */
  | { readonly usage: Partial<Record<"input" | "cached" | "output" | "thinking", number>> }
  /** The finish reason, where it is not the usual one. */
  | { readonly finish: string }
  /** An event as it stands: JSON, or text that need not make sense. */
  | { readonly event: unknown }
  /** From here on the bytes leave in packets of this size, which cuts lines and characters. */
  | { readonly packetBytes: number }
  /** In place of a proper end: says nothing more, breaks the connection, or ends without a finish reason. */
  | { readonly end: "silence" | "cut" | "early" }

/** An answer that is no stream. */
export interface Refusal {
  readonly status: number
  readonly headers?: Readonly<Record<string, string>>
  readonly body?: unknown
}

export type Reply = Said | Refusal | ReadonlyArray<Said>

export interface ModelRequest {
  /** Of the monotonic clock, in milliseconds. */
  readonly at: number
  readonly headers: IncomingHttpHeaders
  readonly body: any
  /** How the exchange ended: the answer was over, or one of the two sides hung up. */
  readonly end: Promise<"answered" | "hung up">
}

export interface ScriptedModel {
  readonly url: string
  readonly say: (...replies: ReadonlyArray<Reply>) => void
  readonly requests: ReadonlyArray<ModelRequest>
  readonly titles: ReadonlyArray<ModelRequest>
  /** The request of this number, counted from 0, as soon as it is there. */
  readonly request: (index: number) => Effect.Effect<ModelRequest>
  title: Reply
  /** Answers when the script is at its end. */
  otherwise: (request: ModelRequest) => Reply
}

export const startModel = Effect.acquireRelease(
  Effect.promise(() => listen()),
  ({ close }) => Effect.promise(close)
).pipe(Effect.map(({ model }) => model))

const listen = async () => {
  const script: Array<Reply> = []
  const requests: Array<ModelRequest> = []
  const titles: Array<ModelRequest> = []
  let arrived = Promise.withResolvers<void>()

  const server = createServer(async (incoming, response) => {
    const request = await receive(incoming, response)
    if (JSON.stringify(request.body).includes("Generate a title for this conversation")) {
      titles.push(request)
      return answer(request, response, model.title)
    }
    requests.push(request)
    arrived.resolve()
    arrived = Promise.withResolvers()
    return answer(request, response, script.shift() ?? model.otherwise(request))
  })
  await once(server.listen(0, "127.0.0.1"), "listening")

  const model: ScriptedModel = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    say: (...replies) => void script.push(...replies),
    requests,
    titles,
    request: (index) =>
      Effect.promise(async () => {
        while (requests.length <= index) await arrived.promise
        return requests[index]!
      }),
    title: "A title",
    otherwise: () => ({ status: 400, body: { error: { message: "the script is at its end" } } })
  }
  const close = async () => {
    server.closeAllConnections()
    await new Promise((closed) => server.close(closed))
  }
  return { model, close }
}

const receive = async (incoming: IncomingMessage, response: ServerResponse): Promise<ModelRequest> => {
  const at = performance.now()
  const end = new Promise<"answered" | "hung up">((ended) =>
    response.once("close", () => ended(response.writableFinished ? "answered" : "hung up"))
  )
  const chunks: Array<Buffer> = []
  for await (const chunk of incoming) chunks.push(chunk)
  return { at, headers: incoming.headers, body: JSON.parse(Buffer.concat(chunks).toString()), end }
}

const answer = async ({ body, end }: ModelRequest, response: ServerResponse, reply: Reply) => {
  if (typeof reply === "object" && "status" in reply) {
    response.writeHead(reply.status, { "content-type": "application/json", ...reply.headers })
    response.end(JSON.stringify(reply.body ?? { error: { message: `scripted ${reply.status}` } }))
    return
  }

  const id = crypto.randomUUID()
  let calls = 0
  let finish: string | undefined
  let usage: unknown
  let packetBytes = Infinity

  const event = async (data: unknown) => {
    if (!response.headersSent) response.writeHead(200, { "content-type": "text/event-stream" })
    const bytes = Buffer.from(`data: ${typeof data === "string" ? data : JSON.stringify(data)}\n\n`)
    for (let start = 0; start < bytes.length; start += packetBytes) {
      response.write(bytes.subarray(start, start + packetBytes))
      // Packets written in one go would leave as one.
      if (packetBytes < bytes.length) await breathe()
    }
  }
  const chunk = (choices: ReadonlyArray<unknown>, rest?: object) =>
    event({ id, object: "chat.completion.chunk", created: 1, model: body.model, choices, ...rest })
  const delta = (content: object) => chunk([{ index: 0, delta: content, finish_reason: null }])

  for (const said of Array.isArray(reply) ? (reply as ReadonlyArray<Said>) : [reply as Said]) {
    if (response.destroyed) return
    if (typeof said === "string") await delta({ role: "assistant", content: said })
    else if ("thinking" in said) await delta({ role: "assistant", reasoning_content: said.thinking })
    else if ("wait" in said) {
      const over = typeof said.wait === "number" ? sleep(said.wait, undefined, { ref: false }) : said.wait
      await Promise.race([over, end])
    } else if ("usage" in said) usage = usageOf(said.usage)
    else if ("finish" in said) finish = said.finish
    else if ("event" in said) await event(said.event)
    else if ("packetBytes" in said) packetBytes = said.packetBytes
    else if ("call" in said) {
      const index = calls++
      const text = typeof said.with === "string" ? said.with : JSON.stringify(said.with ?? {})
      const call = { id: said.id ?? `call_${id.slice(0, 8)}_${index}`, type: "function" }
      await delta({ tool_calls: [{ index, ...call, function: { name: said.call, arguments: "" } }] })
      for (const part of text.match(/.{1,16}/gsu) ?? []) {
        await delta({ tool_calls: [{ index, function: { arguments: part } }] })
      }
    } else {
      if (said.end === "early") response.end()
      // What has been written still goes out.
      if (said.end === "cut") setTimeout(() => response.destroy(), 20)
      return
    }
  }

  await chunk([{ index: 0, delta: {}, finish_reason: finish ?? (calls > 0 ? "tool_calls" : "stop") }])
  if (usage !== undefined && body.stream_options?.include_usage) await chunk([], { usage })
  await event("[DONE]")
  response.end()
}

const usageOf = ({ input = 0, cached = 0, output = 0, thinking = 0 }) => ({
  prompt_tokens: input,
  completion_tokens: output,
  total_tokens: input + output,
  prompt_tokens_details: { cached_tokens: cached },
  completion_tokens_details: { reasoning_tokens: thinking }
})

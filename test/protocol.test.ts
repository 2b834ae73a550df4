// The same conversation in every protocol: the model client must read the same events from each, and send them back
// correctly.

import { once } from "node:events"
import { type AddressInfo, connect, createServer } from "node:net"
import { setImmediate as breathe } from "node:timers/promises"
import { inspect } from "node:util"
import { assert, describe, it } from "@effect/vitest"
import { Cause, Effect, Exit, Fiber, type Scope, Stream } from "effect"
import { fromError } from "#server/history/stored-error.ts"
import { asCallError, fromProviderError } from "#server/llm/call-error.ts"
import { LLMClient } from "#server/llm/client.ts"
import type { LLMError } from "#server/llm/error.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { amazonBedrock } from "#server/llm/facade/amazon-bedrock.ts"
import { anthropic } from "#server/llm/facade/anthropic.ts"
import { google } from "#server/llm/facade/google.ts"
import { openAICompatible } from "#server/llm/facade/openai-compatible.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import { LLM } from "#server/llm/llm.ts"
import { Message } from "#server/llm/message.ts"
import type { LLMRequest, Model } from "#server/llm/model.ts"
import { Fetch } from "#server/llm/transport/call.ts"
import { SocketTimeoutMs } from "#server/llm/transport/web-socket-executor.ts"
import { fetchWithTimeouts } from "#server/provider/request/http.ts"
import { retryable } from "#server/session/retry.ts"
import { type Reply, type ReplyItem, type ScriptedModel, startModel } from "#test/stand-in/model.ts"

const apiKey = "sk-4711-geheim"

const protocols: readonly {
  readonly name: string
  readonly model: (baseURL: string) => Model
  /** The protocol signs its thinking, and wants the signature back. */
  readonly signs?: true
  /** The protocol uses a WebSocket instead of `Fetch`. */
  readonly isSocket?: true
}[] = [
  {
    name: "Chat Completions",
    model: (baseURL) => openAICompatible.configure({ provider: "scripted", baseURL, apiKey }).model("m1")
  },
  { name: "OpenAI Responses", signs: true, model: (baseURL) => openAI.configure({ baseURL, apiKey }).responses("m1") },
  {
    name: "OpenAI Responses over a WebSocket",
    signs: true,
    isSocket: true,
    model: (baseURL) => openAI.configure({ baseURL, apiKey }).responsesWebSocket("m1")
  },
  { name: "Anthropic Messages", signs: true, model: (baseURL) => anthropic.configure({ baseURL, apiKey }).model("m1") },
  { name: "Google Gemini", model: (baseURL) => google.configure({ baseURL, apiKey }).model("m1") },
  {
    name: "Bedrock Converse",
    signs: true,
    model: (baseURL) => amazonBedrock.configure({ baseURL, apiKey }).model("anthropic.m1-v1:0")
  }
]

const question = Message.user("白鹭吃什么？")
const tools = ["read", "grep"].map((name) => {
  const inputSchema = { type: "object", properties: { path: { type: "string" } }, required: ["path"] }
  return { name, description: `The tool ${name}`, inputSchema }
})
function ask(model: Model, ...messages: readonly Message[]): LLMRequest {
  const providerOptions = { openai: { store: false } }
  return LLM.request({ model, system: "You know birds.", messages: [question, ...messages], tools, providerOptions })
}

const run = <A, E>(
  test: (server: ScriptedModel, client: LLMClient["Service"]) => Effect.Effect<A, E, Fetch | Scope.Scope>,
  patienceMs = 300_000
) =>
  Effect.gen(function* () {
    return yield* test(yield* startModel, yield* LLMClient)
  }).pipe(
    Effect.scoped,
    Effect.provide(LLMClient.layer),
    Effect.provideService(Fetch, fetchWithTimeouts({ headerTimeout: patienceMs, chunkTimeout: patienceMs })),
    Effect.provideService(SocketTimeoutMs, patienceMs)
  )

const step: readonly ReplyItem[] = [
  { thinking: "先看看资料", signature: "sig-1" },
  "我查一下",
  "🪶。",
  { call: "read", with: { path: "论文/白鹭 (终稿).md" }, id: "call_1" },
  { call: "grep", with: { path: "论文" }, id: "call_2" },
  { usage: { input: 1000, cached: 800, output: 50 } }
]

describe.each(protocols)("$name", ({ model: modelAt, signs = false, isSocket = false }) => {
  it.live("reads thinking, two tool calls, a refusal and an answer, and sends them back", () =>
    run((server, client) =>
      Effect.gen(function* () {
        server.say(step, { refusal: "这个我不能说。" }, "它们吃鱼。")
        const model = modelAt(server.url)
        const { message, finishReason, usage } = yield* client.generate(ask(model))
        const [thought, text, ...calls] = message.content
        assert.deepInclude(thought, { type: "reasoning", text: "先看看资料" })
        assert.strictEqual(JSON.stringify(thought).includes("sig-1"), signs)
        assert.deepInclude(text, { type: "text", text: "我查一下🪶。" })
        assert.deepStrictEqual(
          calls.map((part) => part.type === "tool-call" && [part.name, part.input]),
          [
            ["read", { path: "论文/白鹭 (终稿).md" }],
            ["grep", { path: "论文" }]
          ]
        )
        assert.strictEqual(finishReason, "tool-calls")
        assert.deepInclude(usage, { inputTokens: 1000, cacheReadInputTokens: 800, outputTokens: 50, totalTokens: 1050 })

        const results = calls.flatMap((call) =>
          call.type === "tool-call" ? [{ ...call, type: "tool-result" as const, result: resultOf(call.name) }] : []
        )
        const refused = yield* client.generate(ask(model, message, { role: "tool", content: results }))
        assert.strictEqual(refused.finishReason, "content-filter")
        const told = JSON.stringify(server.requests[1]?.body)
        const places = [
          "白鹭吃什么？",
          ...(signs ? ["sig-1"] : []),
          "我查一下",
          "终稿",
          "found by read",
          "found by grep"
        ]
        assert.deepStrictEqual(
          places.toSorted((a, b) => told.indexOf(a) - told.indexOf(b)),
          places
        )
        assert.isTrue(places.every((place) => told.includes(place)))

        const answer = yield* client.generate(ask(model, refused.message, Message.user("Bitte.")))
        assert.deepInclude(answer.message.content.at(-1), { type: "text", text: "它们吃鱼。" })
        assert.strictEqual(answer.finishReason, "stop")
      })
    )
  )

  it.live("reads the same events when the bytes arrive one by one", () =>
    run((server, client) =>
      Effect.gen(function* () {
        server.say(step, step)
        const hear = (url: string) => Effect.map(client.generate(ask(modelAt(url))), ({ message }) => message)
        assert.deepStrictEqual(yield* hear(yield* trickling(server.url)), yield* hear(server.url))
      })
    )
  )

  if (!isSocket)
    it.live(
      "reads the same events wherever the bytes are split, and never takes a partial answer for a complete one",
      () => {
        let recorded = new Uint8Array()
        const record: typeof fetch = async (url, init) => {
          const response = await fetch(url, init)
          recorded = new Uint8Array(await response.arrayBuffer())
          return new Response(recorded, response)
        }
        const replay =
          (pieces: readonly Uint8Array[]): typeof fetch =>
          async () =>
            new Response(ReadableStream.from(pieces))
        return run((server, client) =>
          Effect.gen(function* () {
            server.say(step)
            const hear = Stream.runCollect(client.stream(ask(modelAt(server.url))))
            const whole = yield* Effect.provideService(hear, Fetch, record)
            assert.strictEqual(whole.at(-1)?.type, "finish")
            for (let cut = 1; cut < recorded.length; cut++) {
              const pieces = [recorded.subarray(0, cut), recorded.subarray(cut)]
              assert.deepStrictEqual(yield* Effect.provideService(hear, Fetch, replay(pieces)), whole, `cut at ${cut}`)

              const part = yield* Effect.exit(Effect.provideService(hear, Fetch, replay(pieces.slice(0, 1))))
              // A cut near the end may lose nothing but the token counts.
              if (Exit.isSuccess(part)) assert.deepStrictEqual(part.value.map(withoutUsage), whole.map(withoutUsage))
              else assert.isDefined(retryable(errorOf(Cause.squash(part.cause))), `ended at ${cut}`)
            }
          })
        )
      }
    )

  const overflow = "This model's maximum context length is 1000 tokens. Please reduce the length of the messages."
  const body = (message: string) => ({ error: { message } })
  const soon = new Date(Date.now() + 3_600_000).toUTCString()
  const failures: readonly (readonly [what: string, reply: Reply, reason: object | undefined, again: boolean])[] = [
    ["400", { status: 400, body: body("bad field") }, { _tag: "InvalidRequestReason" }, false],
    ["401", { status: 401, body: body(`Incorrect API key provided: ${apiKey}`) }, { kind: "invalid" }, false],
    ["403", { status: 403 }, { kind: "insufficient-permissions" }, false],
    ["404", { status: 404 }, { _tag: "InvalidRequestReason" }, false],
    ["413", { status: 413 }, { classification: "context-overflow" }, false],
    ["an overflow", { status: 400, body: body(overflow) }, { classification: "context-overflow" }, false],
    ["429 with milliseconds", { status: 429, headers: { "retry-after-ms": "1500" } }, { retryAfterMs: 1500 }, true],
    ["429 with seconds", { status: 429, headers: { "retry-after": "2" } }, { retryAfterMs: 2000 }, true],
    ["429 with a date", { status: 429, headers: { "retry-after": soon } }, { _tag: "RateLimitReason" }, true],
    ["a used-up quota", { status: 429, body: body("insufficient_quota") }, { _tag: "QuotaExceededReason" }, false],
    ["500", { status: 500 }, { _tag: "ProviderInternalReason" }, true],
    ["503", { status: 503, headers: { "retry-after": "1" } }, { retryAfterMs: 1000 }, true],
    ["529", { status: 529 }, { _tag: "ProviderInternalReason" }, true],
    ["an error in the stream", ["Hel", { error: `We are full, ${apiKey}` }], undefined, true],
    ["an overflow in the stream", [{ error: overflow }], undefined, false],
    ["a broken connection", ["Hel", { end: "cut" }], { _tag: "TransportReason" }, true],
    ["an early end", ["Hel", { end: "early" }], { _tag: "TransportReason" }, true],
    ["no headers", [{ end: "silence" }], { _tag: "TransportReason" }, true],
    ["silence after a word", ["Hel", { end: "silence" }], { _tag: "TransportReason" }, true]
  ]
  it.live.each(failures)("reports the right reason for a failure: %s", ([what, reply, reason, again]) =>
    run(
      (server, client) =>
        Effect.gen(function* () {
          server.say(reply)
          const exit = yield* Effect.exit(Stream.runCollect(client.stream(ask(modelAt(server.url)))))
          const failure = Exit.isSuccess(exit) ? exit.value.at(-1) : Cause.squash(exit.cause)
          if (reason !== undefined) assert.deepInclude((failure as LLMError).reason, reason)
          assert.strictEqual(retryable(errorOf(failure)) !== undefined, again)
          assert.notInclude(inspect([failure, errorOf(failure)], { depth: 9 }), apiKey)
          assert.lengthOf(server.requests, 1)
        }),
      /no headers|silence/.test(what) ? 400 : undefined
    )
  )

  it.live("closes the connection at once when the reader stops", () =>
    run((server, client) =>
      Effect.gen(function* () {
        server.say(["Hel", { end: "silence" }])
        const heard = Promise.withResolvers<void>()
        const reading = yield* Effect.forkChild(
          Stream.runForEach(client.stream(ask(modelAt(server.url))), () => Effect.sync(heard.resolve))
        )
        yield* Effect.promise(() => heard.promise)
        yield* Fiber.interrupt(reading)
        assert.strictEqual(yield* Effect.promise(() => server.requests[0]!.end), "hung up")
      })
    )
  )
})

/** Returns the address of a relay to the same server that sends each byte of an answer as a packet. */
const trickling = Effect.fnUntraced(function* (url: string) {
  const { port } = new URL(url)
  const relay = createServer({ noDelay: true }, (near) => {
    const far = connect(Number(port), "127.0.0.1")
    near.on("error", () => far.destroy()).pipe(far)
    const trickle = async () => {
      for await (const bytes of far) for (const byte of bytes) await breathe(near.write(Buffer.of(byte)))
      near.end()
    }
    trickle().catch(() => near.destroy())
  })
  yield* Effect.promise(() => once(relay.listen(0, "127.0.0.1"), "listening"))
  yield* Effect.addFinalizer(() => Effect.sync(() => relay.close()))
  return url.replace(`:${port}`, `:${(relay.address() as AddressInfo).port}`)
})

/** Returns the stored form of a failure, which decides about a retry. */
function errorOf(failure: unknown) {
  const event = failure as LLMEvent
  const thrown = event.type === "provider-error" ? fromProviderError(event) : asCallError(failure)
  return fromError(thrown, { providerID: "scripted" })
}

const withoutUsage = (event: LLMEvent) => ({ ...event, usage: undefined })

const resultOf = (name: string) => ({ type: "text" as const, value: `found by ${name}` })

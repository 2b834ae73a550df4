import { inspect } from "node:util"
import { assert, it } from "@effect/vitest"
import { Effect, Schema } from "effect"
import { LLMClient } from "#server/llm/client.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import { LLM, type RequestInput } from "#server/llm/llm.ts"
import { ToolRuntime } from "#server/llm/tool-runtime.ts"
import { Fetch } from "#server/llm/transport/call.ts"
import { RequestExecutor } from "#server/llm/transport/request-executor.ts"
import { type Reply, type ScriptedModel, startModel } from "#test/stand-in/model.ts"

const apiKey = "sk-4711-geheim"

const run = <E>(test: (server: ScriptedModel, input: RequestInput) => Effect.Effect<unknown, E, LLMClient | Fetch>) =>
  Effect.flatMap(startModel, (server) =>
    test(server, { model: openAI.configure({ baseURL: server.url, apiKey }).chat("m1"), prompt: "白鹭吃什么？" })
  ).pipe(Effect.scoped, Effect.provide(LLMClient.layer), Effect.provideService(Fetch, fetch))

const diet = ToolRuntime.make({
  description: "What a bird eats",
  parameters: Schema.Struct({ food: Schema.String }),
  success: Schema.Void
})

it.live("gets an object by forcing the model to call a tool", () =>
  run(
    Effect.fnUntraced(function* (server, input) {
      const call = "generate_object"
      server.say({ call, with: { food: "鱼" } }, "Fish.", { call, with: { food: 5 } })
      const generate = LLM.generateObject(input, diet)
      assert.deepStrictEqual((yield* generate).object, { food: "鱼" })
      assert.deepStrictEqual(server.requests[0]?.body.tool_choice, { type: "function", function: { name: call } })
      const uncalled = yield* Effect.flip(generate)
      assert.strictEqual(uncalled.message, "generateObject: model did not call the forced `generate_object` tool")
      assert.match((yield* Effect.flip(generate)).message, /^generateObject: tool input failed schema decode: /)
    })
  )
)

const busy = (status: number, waitMs = 1): Reply => ({ status, headers: { "retry-after-ms": `${waitMs}` } })

it.live.each<[what: string, replies: readonly Reply[], outcome: string, requests: number]>([
  ["retries until a busy provider answers", [busy(503), busy(429), "鱼"], "鱼", 3],
  ["retries only as often as the request allows", [busy(503), busy(503), busy(529), "鱼"], "scripted 529", 3],
  ["doesn't retry if the provider asks for a long wait", [busy(429, 60_000), "鱼"], "scripted 429", 1],
  ["doesn't retry if the request itself is wrong", [busy(400), "鱼"], "scripted 400", 1],
  [
    "doesn't retry once the answer has begun",
    [["一", { end: "cut" }], "鱼"],
    "Failed to read openai/openai-chat stream",
    1
  ]
])("%s", ([, replies, outcome, requests]) =>
  run(
    Effect.fnUntraced(function* (server, input) {
      server.say(...replies)
      const result = yield* LLM.generate(LLM.request({ ...input, retries: 2 })).pipe(
        Effect.match({ onSuccess: ({ text }) => text, onFailure: ({ message }) => message })
      )
      assert.strictEqual(result, outcome)
      assert.lengthOf(server.requests, requests)
    })
  )
)

it.live("reports an event that it can't parse, with the API key masked", () =>
  run(
    Effect.fnUntraced(function* (server, input) {
      server.say({ event: `${apiKey} is no JSON` })
      const error = yield* Effect.flip(LLM.generate(LLM.request(input)))
      assert.deepInclude(error.reason, { message: "Invalid openai/openai-chat stream event", raw: "*** is no JSON" })
      assert.notInclude(inspect(error, { depth: 9 }), "sk-4711")
    })
  )
)

it.live("masks the password of a URL when the connection fails", () =>
  Effect.gen(function* () {
    const model = openAI.configure({ baseURL: "http://ann:hunter2@127.0.0.1:9" }).model("m1")
    const error = yield* Effect.flip(LLM.generate(LLM.request({ model })))
    assert.deepInclude(error.reason, { _tag: "TransportReason", url: "http://ann:***@127.0.0.1:9/responses" })
    assert.notInclude(inspect(error, { depth: 9 }), "hunter2")
  }).pipe(Effect.provide(LLMClient.layer), Effect.provideService(Fetch, fetch))
)

it.effect("fails when a WebSocket route is used without the WebSocket executor", () =>
  Effect.gen(function* () {
    const error = yield* Effect.flip(LLM.generate(LLM.request({ model: openAI.responsesWebSocket("m1") })))
    assert.strictEqual(error.message, "WebSocket JSON transport requires WebSocketExecutor.Service")
  }).pipe(
    Effect.provide(LLMClient.layerOverExecutors),
    Effect.provide(RequestExecutor.layer),
    Effect.provideService(Fetch, fetch)
  )
)

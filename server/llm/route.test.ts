/*
 * Checks what a model call turns into before it reaches a provider: its address, headers, body and
 * cache marks. `compileRequest` takes a request all the way to a finished `call`, so the tests
 * read the outcome there without a network. `applyCachePolicy` is also tested alone, on parts
 * whose names and texts tell which of them got a mark. The tests share `route`, `conversation` and
 * three credentials, and derive their variants from these.
 */
import { assert, it } from "@effect/vitest"
import { Config, Effect, Logger } from "effect"
import { applyCachePolicy } from "#server/llm/cache-policy.ts"
import { compileRequest, LLMClient } from "#server/llm/client.ts"
import { anthropic } from "#server/llm/facade/anthropic.ts"
import { compatibleChatRoute } from "#server/llm/facade/openai-compatible.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import { LLM } from "#server/llm/llm.ts"
import { mergeHttpOptions, mergeJsonRecords, mergeProviderOptions } from "#server/llm/merge.ts"
import { Message } from "#server/llm/message.ts"
import { Model } from "#server/llm/model.ts"
import type { CachePolicy } from "#server/llm/request.ts"
import { Auth, MissingCredentialError } from "#server/llm/transport/auth.ts"

const route = compatibleChatRoute.with({ provider: "lab", endpoint: { baseURL: "http://lab.test/v1/?team=birds" } })

// Later layers win, records merge member by member, and arrays are replaced. An `undefined` layer
// or member changes nothing, so `d` stays 1. A result without content is `undefined`, even if a
// layer held an empty record such as `openai: {}`.
it.each<[merge: (...layers: any) => unknown, layers: readonly unknown[], expected: unknown]>([
  [mergeJsonRecords, [{ a: { b: 1, c: 2 } }, undefined, { a: { c: 3 } }], { a: { b: 1, c: 3 } }],
  [
    mergeJsonRecords,
    [
      { a: [1], b: { c: 1 }, d: 1 },
      { a: [2], b: 5, d: undefined }
    ],
    { a: [2], b: 5, d: 1 }
  ],
  [mergeJsonRecords, [{}, {}], undefined],
  [mergeProviderOptions, [{ openai: {} }], undefined],
  [mergeHttpOptions, [{}, { headers: {} }], undefined]
])("%o: %j", (merge, layers, expected) => assert.deepStrictEqual(merge(...layers), expected))

it.effect("merges options, with the request before the model before the route", () =>
  Effect.gen(function* () {
    // `temperature` is set on route and model, `maxTokens` on model and request, `seed` on the
    // route alone. The outcome 0.5, 50 and 7 shows both steps of precedence, and that options left
    // unset fall through.
    const model = route
      .with({ headers: { "X-A": "1" }, generation: { temperature: 0.2, seed: 7 }, limits: { context: 9 } })
      .with({ headers: { "x-b": "2" }, http: { body: { user: { id: 1 } } }, limits: { output: 100 } })
      .model({ id: "m1", defaults: { generation: { temperature: 0.5, maxTokens: 200 } } })
    // `x-a` competes with the route's `X-A`, and `user` adds a name to the route's `user.id`, so
    // headers must merge regardless of case, and bodies in depth.
    const http = { headers: { "x-a": "3" }, query: { v: "4" }, body: { user: { name: "安" } } }
    const { call } = yield* compileRequest(LLM.request({ model, prompt: "hi", generation: { maxTokens: 50 }, http }))
    assert.strictEqual(call.url, "http://lab.test/v1/chat/completions?team=birds&v=4")
    assert.deepStrictEqual(call.headers, { "content-type": "application/json", "x-a": "3", "x-b": "2" })
    assert.deepInclude(JSON.parse(call.body), {
      temperature: 0.5,
      seed: 7,
      max_tokens: 50,
      user: { id: 1, name: "安" }
    })
    // The second `with` replaces the limits, so `context: 9` is gone.
    assert.deepStrictEqual(model.route.defaults.limits, { output: 100 })
  })
)

it("refuses a model without a provider or base URL, and a request without a model", () => {
  assert.throws(
    () => compatibleChatRoute.model({ id: "m1" }),
    "Route.model(openai-compatible-chat) requires a provider"
  )
  assert.throws(() => compatibleChatRoute.model({ id: "m1", provider: "lab" }), "requires an endpoint baseURL")
  // The cast silences the type checker, so the refusal has to come at run time.
  assert.throws(() => LLM.request({ model: Model.input(route.model({ id: "m1" })) as Model }), "LLM.Model")
})

it.effect("prepares a request without sending it", () =>
  Effect.gen(function* () {
    const prepared = yield* LLMClient.prepare(LLM.request({ model: route.model({ id: "m1" }), system: "Be brief." }))
    const names = { route: "openai-compatible-chat", protocol: "OpenAI Chat", metadata: { transport: "http-json" } }
    assert.deepInclude(prepared, { id: "request", ...names })
    assert.deepInclude(prepared.body, { messages: [{ role: "system", content: "Be brief." }] })
  }).pipe(Effect.provide(LLMClient.layer))
)

const missing = Auth.credential(Effect.fail(new MissingCredentialError({ message: "No key" })))
const found = Auth.credential(Effect.succeed("k1"))
/**
 * This must stay a name that no environment defines. Otherwise the last case below gets a header
 * instead of a reason.
 */
const unset = Auth.credential(Config.String("A_KEY_THAT_NOBODY_HAS_SET"))

// Headers and failure reasons both end up as the outcome, so one table can hold both.
// `missing.orElse(found)` falls back between credentials before a header is made, while
// `missing.bearer().orElse(...)` falls back between complete methods.
it.effect.each<[what: string, auth: Auth, expected: object]>([
  ["the first available credential", missing.orElse(found).header("X-Key"), { "x-key": "k1" }],
  ["the first method that works", missing.bearer().orElse(Auth.header("x-key", "k2")), { "x-key": "k2" }],
  ["both", found.bearer().andThen(Auth.header("x-key", "k2")), { authorization: "Bearer k1", "x-key": "k2" }],
  [
    "nothing without a credential",
    missing.bearer(),
    { _tag: "AuthenticationReason", kind: "missing", message: "No key" }
  ],
  ["nothing without its configuration", unset.bearer(), { _tag: "InvalidRequestReason" }]
])("authenticates with %s", ([, auth, expected]) =>
  compileRequest(LLM.request({ model: route.with({ auth }).model({ id: "m1" }) })).pipe(
    Effect.match({ onSuccess: ({ call }): object => call.headers, onFailure: ({ reason }) => reason }),
    Effect.map((outcome) => assert.deepInclude(outcome, expected))
  )
)

const text = (text: string) => ({ type: "text" as const, text })
/**
 * The last message has the system role, so the latest user message, the latest assistant message
 * and the end of the conversation are three different places.
 */
const conversation = {
  model: anthropic.model("claude"),
  tools: ["read", "grep"].map((name) => ({ name, description: name, inputSchema: {} })),
  system: [text("first"), text("second")],
  messages: [
    Message.user("question"),
    Message.make({ role: "assistant", content: "answer" }),
    Message.make({ role: "user", content: [text("again"), { type: "media", mediaType: "image/png", data: "AAAA" }] }),
    Message.system("news")
  ]
}

it.each<[cache: CachePolicy, marked: string]>([
  ["auto", "grep second again news"],
  ["none", ""],
  [{ messages: "latest-user-message" }, "again"],
  [{ messages: "latest-assistant", tools: true }, "grep answer"],
  [{ messages: { tail: 0 }, system: true }, "second"]
])("marks for the cache: %j", (cache, marked) => {
  const { tools, system, messages } = applyCachePolicy(LLM.request({ ...conversation, cache }))
  const parts: readonly any[] = [...tools, ...system, ...messages.flatMap(({ content }): unknown => content)]
  // A tool shows up by its name and a content part by its text. The image has neither, so `again`
  // proves that the mark went to the text before it.
  assert.strictEqual(parts.flatMap(({ cache, name, text }) => (cache ? (name ?? text) : [])).join(" "), marked)
})

it("adds no cache marks if the protocol has none", () => {
  const request = LLM.request({ ...conversation, model: openAI.model("m1"), cache: "auto" })
  assert.strictEqual(applyCachePolicy(request), request)
})

it.effect("sends the first four cache marks, and logs a warning about the others", () =>
  Effect.gen(function* () {
    const warnings: unknown[] = []
    const system = [{ ...text("own"), cache: { type: "ephemeral" as const } }]
    // Six marks are wanted: one for the tools, the system part's own, and four for the messages,
    // since a tail of 9 covers them all. Four are sent, so `again` and `news` go without.
    const cache = { tools: true, system: true, messages: { tail: 9 }, ttlSeconds: 3600 }
    const { call } = yield* compileRequest(LLM.request({ ...conversation, system, cache })).pipe(
      Effect.provide(Logger.layer([Logger.make(({ message }) => void warnings.push(message))]))
    )
    const body = JSON.parse(call.body)
    assert.lengthOf(call.body.match(/cache_control/g)!, 4)
    // The part's own mark is kept as it was, without the `1h` that the policy's 3600 seconds give
    // to the others.
    assert.deepStrictEqual(body.system[0].cache_control, { type: "ephemeral" })
    assert.deepStrictEqual(body.messages[1].content[0].cache_control, { type: "ephemeral", ttl: "1h" })
    assert.deepStrictEqual(warnings, [
      ["Anthropic Messages: dropped 2 cache breakpoint(s); the API allows at most 4 per request."]
    ])
  })
)

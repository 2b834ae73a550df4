import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { compileRequest } from "#server/llm/client.ts"
import { amazonBedrock } from "#server/llm/facade/amazon-bedrock.ts"
import { anthropic } from "#server/llm/facade/anthropic.ts"
import { azure } from "#server/llm/facade/azure.ts"
import { profiles } from "#server/llm/facade/openai-compatible.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import { openRouter } from "#server/llm/facade/openrouter.ts"
import { xAI } from "#server/llm/facade/xai.ts"
import { LLM } from "#server/llm/llm.ts"
import type { Model } from "#server/llm/model.ts"

const lab = { resourceName: "lab", apiKey: "k" }
const thinking = { reasoningEffort: "medium", reasoningSummary: "auto", include: ["reasoning.encrypted_content"] }
const eager = openAI.configure({ providerOptions: { openai: { reasoningEffort: "high" } } })

it.each<[what: string, model: Model, options: object | undefined]>([
  ["gpt-5", openAI.model("GPT-5"), thinking],
  ["gpt-5.1", openAI.model("gpt-5.1"), { ...thinking, textVerbosity: "low" }],
  ["gpt-5.1 in a chat", openAI.chat("gpt-5.1"), thinking],
  ["gpt-5.1 on Azure", azure.configure(lab).model("gpt-5.1"), thinking],
  ["gpt-5.1-codex", openAI.model("gpt-5.1-codex"), thinking],
  ["gpt-5-pro", openAI.model("gpt-5-pro"), undefined],
  ["gpt-5 with settings", eager.model("gpt-5"), { ...thinking, reasoningEffort: "high" }]
])("sets the default options of %s", (_, { route }, options) => {
  assert.deepStrictEqual(route.defaults.providerOptions?.["openai"], options)
})

const compiled = (model: Model) => Effect.map(compileRequest(LLM.request({ model })), ({ call }) => call)

it.effect.each<[provider: string, url: string, model: Model]>([
  [
    "azure",
    "https://lab.openai.azure.com/openai/v1/chat/completions?team=birds",
    azure.configure({ ...lab, useCompletionUrls: true, queryParams: { team: "birds" } }).model("m1")
  ],
  ["azure", "http://lab.test/responses", azure.configure({ ...lab, baseURL: "http://lab.test" }).model("m1")],
  [
    "amazon-bedrock",
    "https://bedrock-runtime.us-east-1.amazonaws.com/model/m1/converse-stream",
    amazonBedrock.configure({ apiKey: "k" }).model("m1")
  ],
  [
    "deepseek",
    "https://api.deepseek.com/v1/chat/completions",
    profiles.deepSeek.configure({ baseURL: "http://lab.test" }).configure({ provider: "other" }).model("m1")
  ],
  ["xai", "https://api.x.ai/v1/responses", xAI.model("m1")],
  ["xai", "https://api.x.ai/v1/chat/completions", xAI.chat("m1")]
])("sends requests for %s to %s", ([provider, url, model]) =>
  Effect.map(compiled(model), (call) => assert.deepStrictEqual([model.provider, call.url], [provider, url]))
)

it.effect("fails when Bedrock has neither an API key nor credentials", () =>
  Effect.map(Effect.flip(compiled(amazonBedrock.model("m1"))), ({ reason }) =>
    assert.deepInclude(reason, { kind: "missing" })
  )
)

it.effect("asks Claude for as many tokens as the model can write", () =>
  Effect.map(compiled(anthropic.configure({ limits: { output: 64_000 } }).model("m1")), ({ body }) =>
    assert.strictEqual(JSON.parse(body).max_tokens, 64_000)
  )
)

it.effect.each<[options: Record<string, unknown>, members: object]>([
  [
    { usage: true, reasoning: { effort: "low" }, promptCacheKey: "s1" },
    { usage: { include: true }, reasoning: { effort: "low" }, prompt_cache_key: "s1" }
  ],
  [{ usage: false, reasoning: "low", promptCacheKey: 1, other: 1 }, {}]
])("sends OpenRouter the options %j", ([openrouter, members]) =>
  Effect.map(compiled(openRouter.configure({ providerOptions: { openrouter } }).model("m1")), ({ body }) => {
    const defaults = { model: "m1", messages: [], stream: true, stream_options: { include_usage: true } }
    assert.deepStrictEqual(JSON.parse(body), { ...defaults, ...members })
  })
)

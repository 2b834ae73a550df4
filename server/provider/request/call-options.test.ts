import { assert, it } from "vitest"
import { fromCataloxModel } from "#server/provider/catalox/record.ts"
import {
  options,
  providerOptions,
  smallOptions,
  temperature,
  topK,
  topP
} from "#server/provider/request/call-options.ts"

const compatible = "@ai-sdk/openai-compatible"
const model = (npm: string, id: string, providerID = "p", reasoning = false) =>
  fromCataloxModel({ id: providerID, name: "P", npm }, { id, name: id, reasoning, limit: { context: 0, output: 0 } })

it.each([
  ["gemini-3-pro-preview", 1, 0.95, 64],
  ["gemini-2.0-flash", undefined, undefined, undefined],
  ["gemini-3.5-flash", 1, 0.95, 64],
  ["gemini-3.5-flash-lite", undefined, undefined, undefined],
  ["Kimi-K2-Instruct", 0.6, undefined, undefined],
  ["kimi-k2-thinking", 1, undefined, undefined],
  ["kimi-k2.5", 1, 0.95, undefined],
  ["minimax-m2", 1, 0.95, 20],
  ["minimax-m2.1", 1, 0.95, 40],
  ["claude-sonnet-4-5", undefined, undefined, undefined],
  ["deepseek-v4-flash", undefined, undefined, undefined]
])("uses the recommended sampling settings for %s", (id, ...expected) => {
  const target = model(compatible, id)
  assert.deepStrictEqual([temperature(target), topP(target), topK(target)], expected)
})

const summary = { reasoningSummary: "auto", include: ["reasoning.encrypted_content"] }
const openai = { store: false, promptCacheKey: "ses" }

it.each([
  [model("@ai-sdk/openai", "gpt-5.1"), { ...openai, reasoningEffort: "medium", ...summary, textVerbosity: "low" }],
  [model("@ai-sdk/openai", "gpt-5.1-codex"), { ...openai, reasoningEffort: "medium", ...summary }],
  [model("@ai-sdk/openai", "gpt-6-sol"), { ...openai, reasoningEffort: "medium", ...summary }],
  [model("@ai-sdk/openai", "gpt-5-pro"), openai],
  [model("@ai-sdk/openai", "gpt-5-chat-latest"), openai],
  [model(compatible, "gpt-5", "kestrune-x"), { reasoningEffort: "medium", promptCacheKey: "ses", ...summary }],
  [model("@ai-sdk/github-copilot", "gpt-5.1"), { store: false, reasoningEffort: "medium", reasoningSummary: "auto" }],
  [model("@ai-sdk/anthropic", "claude-opus-5"), {}],
  [model("@ai-sdk/anthropic", "glm-5"), { toolStreaming: false }],
  [
    model("@ai-sdk/anthropic", "k3", "kimi", true),
    { toolStreaming: false, thinking: { type: "adaptive", display: "summarized" }, effort: "high" }
  ],
  [model("@ai-sdk/google", "gemini-2.5-pro", "p", true), { thinkingConfig: { includeThoughts: true } }],
  [
    model("@ai-sdk/google", "gemini-3-pro", "p", true),
    { thinkingConfig: { includeThoughts: true, thinkingLevel: "high" } }
  ],
  [model(compatible, "glm-5", "zhipuai"), { thinking: { type: "enabled", clear_thinking: false } }],
  [model(compatible, "qwen3", "alibaba-cn", true), { enable_thinking: true }],
  [
    model("@ai-sdk/amazon-bedrock/mantle", "openai.gpt-5.4"),
    { store: false, reasoningEffort: "medium", ...summary, textVerbosity: "low" }
  ],
  [model("@ai-sdk/google-vertex/anthropic", "claude-opus-5"), { toolStreaming: false }],
  [model("@ai-sdk/xai", "grok-4"), openai],
  [model("@ai-sdk/cerebras", "glm-5"), { prompt_cache_key: "ses" }],
  [model("@llmgateway/ai-sdk-provider", "gemini-3-pro"), { usage: { include: true }, reasoning: { effort: "high" } }],
  [model("@ai-sdk/gateway", "meta/llama"), { gateway: { caching: "auto" } }],
  [model(compatible, "qwen3"), {}]
])("sets the default options for $id of $providerID", (target, expected) => {
  assert.deepStrictEqual(options({ model: target, sessionID: "ses", providerOptions: {} }), expected)
})

it("sets the cache key as the provider's `setCacheKey` option says", () => {
  const keyOf = (npm: string, setCacheKey: boolean) =>
    options({ model: model(npm, "m"), sessionID: "ses", providerOptions: { setCacheKey } })["promptCacheKey"]
  assert.deepStrictEqual([keyOf("@ai-sdk/openai", false), keyOf(compatible, true)], [undefined, "ses"])
})

it.each([
  ["gpt-5.4", { ...openai, reasoningEffort: "medium" }],
  ["gpt-5.5", openai]
])("sends only supported options for %s to Azure's Chat Completions", (id, expected) => {
  const call = { model: model("@ai-sdk/azure", id), sessionID: "ses", providerOptions: { useCompletionUrls: true } }
  assert.deepStrictEqual(options(call), expected)
})

const bound = { type: "adaptive", blockBinding: { prefixMismatchBehavior: "drop_block" } }

it.each([
  [model(compatible, "m", "lab.local"), { a: 1 }, { lab: { a: 1 } }],
  [
    model("@ai-sdk/gateway", "anthropic/claude-4"),
    { gateway: { a: 1 }, b: 2 },
    { gateway: { a: 1 }, anthropic: { b: 2 } }
  ],
  [model("@ai-sdk/gateway", "amazon/nova-pro"), { b: 2 }, { bedrock: { b: 2 } }],
  [model("@ai-sdk/gateway", "nova"), { gateway: { a: 1 }, b: 2 }, { gateway: { a: 1, b: 2 } }],
  [model("@ai-sdk/gateway", "amazon/nova-pro"), {}, {}],
  [model("@ai-sdk/google-vertex/anthropic", "claude-opus-5-1@1"), {}, { anthropic: { thinking: bound } }],
  [model("@ai-sdk/openai", "o5", "work", true), {}, { openai: { forceReasoning: true } }],
  [model("@ai-sdk/openai", "gpt-4"), { store: false }, { openai: { store: false } }],
  [model("@ai-sdk/anthropic", "claude-opus-5-1"), {}, { anthropic: { thinking: bound } }],
  [model("@ai-sdk/anthropic", "claude-opus-5-2-mythos"), {}, { anthropic: { thinking: bound } }],
  [model("@ai-sdk/amazon-bedrock", "us.anthropic.claude-opus-5-1"), {}, { bedrock: { reasoningConfig: bound } }],
  [model("@ai-sdk/anthropic", "claude-mythos-5-1"), {}, { anthropic: {} }],
  [model("@ai-sdk/anthropic", "claude-opus-5"), {}, { anthropic: {} }],
  [
    model("@ai-sdk/anthropic", "claude-opus-5-1"),
    { thinking: { type: "disabled" } },
    { anthropic: { thinking: { type: "disabled" } } }
  ],
  [model("@ai-sdk/anthropic", "claude-opus-5-1"), { thinking: { blockBinding: false } }, { anthropic: {} }]
])("puts the options for $id under the keys that $api.npm reads", (target, settings, expected) => {
  assert.deepStrictEqual(providerOptions(target, settings), expected)
})

const withoutSummary = { store: false, ...summary, reasoningSummary: null }

it.each([
  [model("@ai-sdk/openai", "gpt-5"), { store: false }],
  [model("@ai-sdk/openai", "gpt-5", "p", true), { ...withoutSummary, reasoningEffort: "minimal" }],
  [model("@ai-sdk/azure", "gpt-5.2", "p", true), { ...withoutSummary, reasoningEffort: "none" }],
  // With a budget, it would reason.
  [model("@ai-sdk/anthropic", "claude-haiku-4-5", "p", true), {}],
  // Refuses a request not to reason.
  [model(compatible, "google/gemini", "openrouter"), { reasoning: { effort: "low" } }],
  [model(compatible, "qwen"), {}]
])("keeps reasoning low for side tasks: $api.id over $api.npm", (target, expected) => {
  assert.deepStrictEqual(smallOptions(target), expected)
})

import { assert, it } from "vitest"
import { type FeedModel, fromCataloxProvider, readFeed } from "#server/provider/catalox/record.ts"
import { Package, type PackageName } from "#server/provider/package.ts"

/** Parses the model as part of a catalogue, to check that its reasoning options are kept. */
function variantsOf(name: PackageName, id: string, more: Partial<FeedModel> = {}) {
  const m = { id, name: id, reasoning: true, limit: { context: 200_000, output: 8192 }, ...more }
  const feed = readFeed(JSON.stringify({ p: { id: "p", name: "P", npm: Package[name].npm, models: { m } } }))
  return fromCataloxProvider(feed["p"]!).models["m"]!.variants
}

const efforts = (...values: readonly unknown[]) => ({ type: "effort", values })
const budget = (bounds: object = {}) => ({ type: "budget_tokens", ...bounds })
const toggle = { type: "toggle" }
const thinking = (budgetTokens: number) => ({ thinking: { type: "enabled", budgetTokens } })
const openai = (reasoningEffort: string) => ({
  reasoningEffort,
  reasoningSummary: "auto",
  include: ["reasoning.encrypted_content"]
})
const shown = { type: "adaptive", display: "summarized" }

it.each<readonly [PackageName, id: string, declared: readonly object[], expected: object]>([
  ["openai", "gpt-5", [], {}],
  ["openai", "m", [toggle, efforts("low", null, 7)], { low: openai("low"), none: openai("none") }],
  ["alibaba", "qwen", [efforts("low"), toggle], {}],
  ["anthropic", "m", [{ type: "unheard-of" }, budget({ min: 1024 })], { high: thinking(4096), max: thinking(8191) }],
  ["anthropic", "m", [budget({ min: 9000, max: 5000 })], { high: thinking(5000), max: thinking(5000) }],
  ["anthropic", "claude-opus-4-7", [efforts("max")], { max: { thinking: shown, effort: "max" } }],
  ["anthropic", "claude-sonnet-4-6", [efforts("low")], { low: { thinking: { type: "adaptive" }, effort: "low" } }],
  ["anthropic", "claude-opus-4-5", [efforts("low")], { low: { ...thinking(4095), effort: "low" } }],
  ["anthropic", "claude-opus-4-20250514", [efforts("low")], { low: { effort: "low" } }],
  ["anthropic", "kimi-k3", [efforts("low")], { low: { thinking: shown, effort: "low" } }],
  [
    "cohere",
    "m",
    [toggle, budget({ max: 99 })],
    {
      none: { thinking: { type: "disabled" } },
      high: { thinking: { type: "enabled", tokenBudget: 50 } },
      max: { thinking: { type: "enabled", tokenBudget: 99 } }
    }
  ],
  ["bedrock", "anthropic.claude-sonnet-4-5", [efforts("low")], {}],
  [
    "bedrock",
    "amazon.nova-2",
    [efforts("low")],
    { low: { reasoningConfig: { type: "enabled", maxReasoningEffort: "low" } } }
  ],
  [
    "gateway",
    "google/gemini-3",
    [efforts("low")],
    { low: { thinkingConfig: { includeThoughts: true, thinkingLevel: "low" } } }
  ],
  ["copilot", "gemini-3", [efforts("low")], {}],
  ["openai", "gpt-5-pro", [toggle], { high: openai("high") }]
])("translates the declared reasoning options for %s, %s: %j", (name, id, reasoning_options, expected) => {
  assert.deepStrictEqual(Object.entries(variantsOf(name, id, { reasoning_options })), Object.entries(expected))
})

it.each<readonly [PackageName, id: string, names: string]>([
  ["openai", "o3", "low medium high"],
  ["openai", "gpt-5-2025-08-07", "minimal low medium high"],
  ["openai", "gpt-5.1", "none low medium high"],
  ["openai", "gpt-5.2-pro", "medium high xhigh"],
  ["openai", "gpt-5-codex", "low medium high"],
  ["openai", "gpt-5.1-codex-max", "low medium high xhigh"],
  ["openai", "gpt-5.3-codex", "none low medium high xhigh"],
  ["openai", "gpt-6", "none low medium high xhigh"],
  ["openrouter", "openai/o3", "none minimal low medium high xhigh"],
  ["anthropic", "claude-sonnet-4-5", "high max"],
  ["anthropic", "claude-opus-5", "low medium high xhigh max"],
  ["google", "gemini-2.5-flash", "high max"],
  ["compatible", "gemini-2.5-flash", "low high"],
  ["vertex", "gemini-3-pro-image-preview", "high"],
  ["compatible", "deepseek-reasoner", ""],
  ["alibaba", "qwen3-max", "none high"]
])("derives variants from the model's name for %s, %s: %j", (name, id, names) => {
  assert.strictEqual(
    Object.keys(variantsOf(name, id, { release_date: id === "gpt-6" ? "2026-09-01" : "" })).join(" "),
    names
  )
})

it("has no variants for a model without reasoning", () =>
  assert.deepStrictEqual(variantsOf("openai", "gpt-4.1", { reasoning: false }), {}))

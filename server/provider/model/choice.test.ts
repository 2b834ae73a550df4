import { assert, it } from "vitest"
import { fromCataloxProvider } from "#server/provider/catalox/record.ts"
import { modelSuggestions, smallModel, sort } from "#server/provider/model/choice.ts"

const providerOf = (id: string, models: Readonly<Record<string, object>>) =>
  fromCataloxProvider({
    id,
    name: id,
    models: Object.fromEntries(
      Object.entries(models).map(([id, more]) => [id, { id, name: id, limit: { context: 0, output: 0 }, ...more }])
    )
  })

const haiku = { family: "claude-haiku" }
const mixed = {
  "z-old": { ...haiku, release_date: "2025-01-01" },
  new: { ...haiku, release_date: "2026-01-01" },
  mini: { family: "gpt-mini" },
  nano: { family: "gpt-nano" }
}

it.each([
  ["lab", mixed, "new"],
  ["kestrune-go", mixed, "nano"],
  ["github-copilot", mixed, "mini"],
  ["azure", mixed, undefined],
  ["amazon-bedrock", { "us.h": haiku, "eu.h": haiku, "global.h": haiku }, "global.h"],
  ["amazon-bedrock", { "us.h": haiku, "eu.h": haiku, h: haiku }, "eu.h"],
  ["amazon-bedrock", { "us.h": haiku, "apac.h": haiku }, "apac.h"],
  ["amazon-bedrock", { "us.h": haiku, nano: mixed.nano }, "nano"]
])("finds a small model at %s", (id, models, expected) => {
  assert.strictEqual(smallModel({ ...providerOf(id, models), options: { region: "eu-west-1" } })?.id, expected)
})

it.each([
  ["qwn3", ["qwen3", "qwen3-max"]],
  ["max-qwen3", ["qwen3-max", "qwen3"]],
  ["heron", []]
])("suggests current models for %s", (requested, expected) => {
  const models = { "qwen3-max": {}, qwen3: {}, "qwen3-old": { status: "deprecated" }, "qwen3-raw": { status: "alpha" } }
  assert.deepStrictEqual(modelSuggestions(providerOf("lab", models), requested, false), expected)
})

it.each([
  ["qwen-flash", "qwen3-max", "qwen-turbo", "qwen3-vl-plus"],
  ["glm-4.5-flash", "glm-4.6", "glm-4.5-air", "glm-4.5"],
  ["doubao-seed-1-6-flash", "doubao-seed-1-6"],
  ["moonshot-v1-8k", "kimi-k2-thinking", "kimi-k2-turbo-preview"],
  ["deepseek-ai/DeepSeek-V4-Flash", "deepseek-ai/DeepSeek-V4"]
])("prefers a maker's large models to %s", (small, large, ...others) => {
  const models = [small, ...others, large].map((id) => [id, {}])
  const [first] = sort(Object.values(providerOf("lab", Object.fromEntries(models)).models))
  assert.strictEqual(first?.id, large)
})

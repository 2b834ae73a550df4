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
])("finds a small model of %s", (id, models, expected) => {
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
  ["gpt-5.2", "chatgpt-image-latest gpt-realtime gpt-audio gpt-5.2-pro gpt-5-chat-latest gpt-5-mini text-embedding-3"],
  ["gemini-3-pro", "gemini-embedding-001 gemini-robotics-er gemini-3-flash gemini-flash-latest"],
  ["qwen3-max", "qwen-flash qwen-turbo qwen3-vl-plus qwen3-rerank wan2.5-t2v deepseek-v3.2"],
  ["glm-4.6", "glm-4.5-flash glm-4.5-air glm-4.6v glm-4.5"],
  ["kimi-k2.5", "moonshot-v1-8k kimi-latest kimi-k2-thinking"],
  ["doubao-seed-1-8", "doubao-seedream-4-5 doubao-seed-1-6-flash"],
  ["qwen2.5-72b-instruct", "qwen2.5-1.5b-instruct qwen2.5-7b-instruct qwen2.5-14b-instruct"],
  ["deepseek-ai/DeepSeek-V4", "deepseek-ai/DeepSeek-V4-Flash BAAI/bge-m3"]
])("puts %s first among the models of a service", (wanted, others) => {
  const models = [...others.split(" "), wanted].map((id) => [id, {}])
  const [first] = sort(Object.values(providerOf("lab", Object.fromEntries(models)).models))
  assert.strictEqual(first?.id, wanted)
})

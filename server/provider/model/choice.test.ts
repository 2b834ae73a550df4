import { assert, it } from "vitest"
import { fromCataloxProvider } from "#server/provider/catalox/record.ts"
import { modelSuggestions, smallModel, sort } from "#server/provider/model/choice.ts"
import { canReadImages } from "#server/provider/model/family.ts"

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
  ["gpt-6.2-sol", "gpt-6.2-luna-mini gpt-6.1-terra gpt-5.4-pro gpt-5.4-2026-03-05 gpt-4o o3 o4-mini gpt-oss-120b"],
  ["claude-sonnet-5-5", "claude-opus-5-5 claude-haiku-5-5 claude-sonnet-4-5-20250929 claude-sonnet-4-20250514"],
  ["gemini-3-pro", "gemini-embedding-001 gemini-robotics-er gemini-3-flash gemini-flash-latest gemini-2.5-pro"],
  ["deepseek-flash", "deepseek-v4-pro deepseek-v4-flash deepseek-v4-flash-vision-exp deepseek-chat deepseek-reasoner"],
  ["qwen3-max", "qwen-flash qwen-turbo qwen3-vl-plus qwen3-rerank wan2.5-t2v deepseek-v3.2"],
  [
    "qwen3.8-max",
    "qwen-plus-latest qwen3.8-max-0902 qwen3.8-flash qwen3.7-plus qwen-max-2025-01-25 qwen4-35b-a3b glm-5.2"
  ],
  ["glm-4.6", "glm-4.5-flash glm-4.5-air glm-4.6v glm-4.5"],
  ["glm-5.4", "glm-5.3-flashx glm-5.3 glm-5v-turbo glm-5.4-air glm-4-0520 glm-4-9b"],
  ["kimi-k2.5", "moonshot-v1-8k kimi-latest kimi-k2-thinking"],
  ["kimi-k3.1", "kimi-k3.1-highspeed kimi-k3.2-code kimi-k3-fast kimi-k2.7-code-highspeed moonshot-v1-128k"],
  ["doubao-seed-1-8", "doubao-seedream-4-5 doubao-seed-1-6-flash deepseek-v3-2-251201"],
  ["qwen2.5-72b-instruct", "qwen2.5-1.5b-instruct qwen2.5-7b-instruct qwen2.5-14b-instruct"],
  ["deepseek-ai/DeepSeek-V4", "deepseek-ai/DeepSeek-V4-Flash BAAI/bge-m3"],
  ["zai-org/GLM-5.2", "Qwen/Qwen3.6-35B-A3B Pro/moonshotai/Kimi-K2.6 Qwen/Qwen3-235B-A22B-Instruct-2507 BAAI/bge-m3"],
  [
    "anthropic/claude-sonnet-6",
    "anthropic/claude-3.5-sonnet anthropic/claude-opus-6:free openai/gpt-7 openrouter/auto"
  ],
  ["qwen3:8b", "llava:7b llama3.2:latest gpt-oss:120b-cloud deepseek-v4-pro:cloud nomic-embed-text:latest"],
  ["gemma4:12b", "qwen3:8b llama3.2:latest"],
  ["qwen3:14b", "qwen3:8b qwen3:4b"],
  ["gpt-5.2", "gpt-5.4-pro gpt-5.4-chat-latest gpt-4o"],
  ["gpt-5", "gpt-41 gpt-35-turbo gpt-4"],
  ["qwen3-235b-a22b", "mistral-large-instruct deepseek-r1 gemma-3-27b-it qwen3-coder-30b-a3b-instruct e5-mistral-7b"],
  ["doubao-seed-2-0-pro-260215", "glm-4-7-251222 deepseek-v3-2-251201 doubao-seedream-4-5-251128"]
])("puts %s first among the models of a service", (wanted, others) => {
  const models = [...others.split(" "), wanted].map((id) => {
    const input = canReadImages(id) ? ["text", "image"] : ["text"]
    return [id, { modalities: { input, output: ["text"] } }]
  })
  const [first] = sort(Object.values(providerOf("lab", Object.fromEntries(models)).models))
  assert.strictEqual(first?.id, wanted)
})

it("prefers no model for its sight if the service has names of its own, because it may be dearer", () => {
  const { standard, expert } = providerOf("lab", {
    expert: { modalities: { input: ["text", "image"], output: ["text"] } },
    standard: { modalities: { input: ["text"], output: ["text"] } }
  }).models
  assert.deepStrictEqual(sort([expert!, standard!]), [standard, expert])
})

it("puts models last that can't use tools", () => {
  const { qwen9, plain } = providerOf("lab", { qwen9: {}, plain: {} }).models
  const withoutTools = { ...qwen9!, capabilities: { ...qwen9!.capabilities, lacksTools: true } }
  assert.deepStrictEqual(sort([withoutTools, plain!]), [plain, withoutTools])
})

import { assert, it } from "vitest"
import { fromCataloxModel } from "#server/provider/catalox/record.ts"
import { outputLimitFor } from "#server/session/output-limit.ts"

const compatible = "@ai-sdk/openai-compatible"

it.each([
  ["relay", compatible, "qwen3-max", 0, undefined, undefined],
  ["relay", compatible, "qwen3-max", 16_000, 16_000, 8000],
  ["relay", compatible, "claude-sonnet-5", 0, 32_000, 8000],
  ["relay", compatible, "claude-sonnet-5", 4000, 4000, 4000],
  ["lab", "@ai-sdk/anthropic", "kimi-k3", 0, 32_000, 8000],
  ["openrouter-ai", compatible, "deepseek/deepseek-flash", 0, 32_000, 8000]
])("limits the answers of %s over %s, %s, which allows %d", (id, npm, modelID, output, ofAnswer, ofTitle) => {
  const model = fromCataloxModel(
    { id, name: id, npm },
    { id: modelID, name: modelID, limit: { context: 200_000, output } }
  )
  const limits = [false, true].map((isSideTask) => outputLimitFor(model, { outputTokenMax: undefined, isSideTask }))
  assert.deepStrictEqual(limits, [ofAnswer, ofTitle])
})

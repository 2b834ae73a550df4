import { assert, it } from "vitest"
import { fromCataloxModel } from "#server/provider/catalox/record.ts"
import { outputLimitFor } from "#server/session/output-limit.ts"

const compatible = "@ai-sdk/openai-compatible"

it.each([
  [compatible, "qwen3-max", 0, undefined, undefined],
  [compatible, "qwen3-max", 16_000, 16_000, 8000],
  [compatible, "claude-sonnet-5", 0, 32_000, 8000],
  [compatible, "claude-sonnet-5", 4000, 4000, 4000],
  ["@ai-sdk/anthropic", "kimi-k3", 0, 32_000, 8000]
])("limits the answers over %s of %s, which allows %d", (npm, modelID, output, ofAnswer, ofTitle) => {
  const model = fromCataloxModel(
    { id: "lab", name: "Lab", npm },
    { id: modelID, name: modelID, limit: { context: 200_000, output } }
  )
  const limits = [false, true].map((isSideTask) => outputLimitFor(model, { outputTokenMax: undefined, isSideTask }))
  assert.deepStrictEqual(limits, [ofAnswer, ofTitle])
})

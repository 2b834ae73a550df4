import { assert, it } from "vitest"
import { copilotTotalNanoAiu, usage } from "#server/provider/usage.ts"

it.each([
  [
    { inputTokens: 10, inputTokenDetails: { cacheReadTokens: 4 } },
    { inputTokens: 10, cacheReadInputTokens: 4 }
  ],
  [
    { reasoningTokens: 1, outputTokenDetails: { reasoningTokens: 0 }, cachedInputTokens: 3 },
    { reasoningTokens: 0, cacheReadInputTokens: 3 }
  ],
  [{ inputTokens: undefined }, undefined],
  [null, undefined]
])("counts %j", (told, expected) => assert.deepStrictEqual(usage(told), expected))

const bill = (total_nano_aiu: unknown) => ({ copilot_usage: { total_nano_aiu } })

it.each([
  [{ ...bill(0), response: bill(7) }, 0],
  [{ response: bill(7) }, 7],
  [bill(-1), undefined],
  [bill("5"), undefined]
])("reads the bill of %j", (told, expected) => assert.strictEqual(copilotTotalNanoAiu(told), expected))

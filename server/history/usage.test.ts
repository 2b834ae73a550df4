/*
 * Checks getUsage with prices and token counts worked out by hand. A table of cases varies the
 * price list and the input size around `base`, and the tests after it vary the reported counts and
 * the providers' metadata. Prices are per million tokens and compared strictly, so even a tiny
 * binary rounding error fails a test.
 */
import { assert, describe, it } from "@effect/vitest"
import type { ProviderModel } from "#common/records/provider.ts"
import { getUsage } from "#server/history/usage.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"

const base = { input: 3, output: 15, cache: { read: 0.3, write: 3.75 } }
/**
 * Differs from `base` in the input price, so the result tells which tier was chosen: 250,000
 * tokens cost 1.5 at a price of 6, but 1 at a price of 4.
 */
const at = (size: number, input: number) => ({ ...base, input, tier: { type: "context" as const, size } })

describe("the price of an answer", () => {
  const cases: readonly { name: string; cost?: Partial<ProviderModel["cost"]>; input: number; price: number }[] = [
    {
      name: "is that of the highest tier that the request exceeds",
      cost: { tiers: [at(128e3, 4), at(200e3, 6)] },
      input: 250e3,
      price: 1.5
    },
    {
      name: "is the base price for a request of exactly a tier's size",
      cost: { tiers: [at(200e3, 6)] },
      input: 200e3,
      price: 0.6
    },
    {
      name: "rises above 200,000 tokens",
      cost: { experimentalOver200K: { ...base, input: 6 } },
      input: 200_001,
      price: 1.200006
    },
    { name: "has no rounding errors", input: 700_000, price: 2.1 }
  ]
  for (const { name, cost, input, price } of cases) {
    it(name, () => {
      const usage = getUsage({ usage: { inputTokens: input }, model: { cost: { ...base, ...cost } } })
      assert.strictEqual(usage.cost, price)
    })
  }

  it("counts cached input and reasoning separately", () => {
    const { cost, tokens } = getUsage({
      usage: { inputTokens: 1000, cacheReadInputTokens: 300, outputTokens: 500, reasoningTokens: 100 },
      metadata: { anthropic: { cacheCreationInputTokens: 200 } },
      model: { cost: base }
    })
    // In millionths: 500 × 3 + (400 + 100) × 15 + 300 × 0.3 + 200 × 3.75 = 9840.
    assert.strictEqual(cost, 0.00984)
    assert.deepStrictEqual(tokens, { input: 500, output: 400, reasoning: 100, cache: { read: 300, write: 200 } })
  })

  it("includes what providers report only in their metadata", () => {
    const usageFrom = (metadata: ProviderMetadata) => getUsage({ usage: {}, metadata, model: { cost: base } })
    assert.strictEqual(usageFrom({ bedrock: { usage: { cacheWriteInputTokens: 7 } } }).tokens.cache.write, 7)
    // 2e9 / 1e11 = 0.02. The empty usage alone would cost nothing.
    assert.strictEqual(usageFrom({ copilot: { totalNanoAiu: 2e9 } }).cost, 0.02)
  })

  it("treats invalid counts as zero", () => {
    // More cached than total input would leave 5 - 10 = -5, which becomes 0.
    const usage = { inputTokens: 5, cacheReadInputTokens: 10, outputTokens: 1, reasoningTokens: NaN, totalTokens: 6 }
    const { tokens } = getUsage({ usage, model: { cost: base } })
    assert.deepStrictEqual(tokens, { total: 6, input: 0, output: 1, reasoning: 0, cache: { read: 10, write: 0 } })
  })
})

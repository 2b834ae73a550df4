/*
 * Checks which token counts survive the conversion and which billed amounts are accepted, using
 * small hand-written reports.
 */
import { assert, it } from "vitest"
import { copilotTotalNanoAiu, usage } from "#server/provider/usage.ts"

/**
 * The toolkit's type requires each field, so a case overrides only a few. Undefined counts must
 * vanish, but a 0 must stay.
 */
const input = { total: undefined, noCache: undefined, cacheRead: undefined, cacheWrite: undefined }
const output = { total: undefined, text: undefined, reasoning: undefined }

it.each([
  [{ total: 10, cacheRead: 4 }, {}, { inputTokens: 10, totalTokens: 10, cacheReadInputTokens: 4 }],
  [{ total: 1 }, { total: 2, reasoning: 0 }, { inputTokens: 1, outputTokens: 2, totalTokens: 3, reasoningTokens: 0 }],
  [{}, {}, undefined]
])("counts %j and %j", (read, written, expected) =>
  assert.deepStrictEqual(
    usage({ inputTokens: { ...input, ...read }, outputTokens: { ...output, ...written } }),
    expected
  )
)

const bill = (total_nano_aiu: unknown) => ({ copilot_usage: { total_nano_aiu } })

// The outer 0 wins over the nested 7, since 0 is a valid amount.
it.each([
  [{ ...bill(0), response: bill(7) }, 0],
  [{ response: bill(7) }, 7],
  [bill(-1), undefined],
  [bill("5"), undefined]
])("reads the billed amount from %j", (chunk, expected) => assert.strictEqual(copilotTotalNanoAiu(chunk), expected))

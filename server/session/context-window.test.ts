import type { ModelMessage } from "ai"
import { assert, it } from "vitest"
import type { ProviderModel } from "#common/records/provider.ts"
import { EmptyTokens } from "#common/records/session.ts"
import { isOverflow, modelForMessages, usable } from "#server/session/context-window.ts"

it.each([
  [{ context: 200_000, output: 32_000 }, {}, 168_000],
  [{ context: 200_000, input: 180_000, output: 32_000 }, { reserved: 20_000 }, 160_000],
  [{ context: 200_000, input: 180_000, output: 8_000 }, {}, 172_000],
  [{ context: 128_000, output: 0 }, {}, 96_000],
  [{ context: 32_768, output: 32_768 }, {}, 24_576],
  [{ context: 16_384, output: 8000 }, {}, 12_288],
  [{ context: 8192, output: 0 }, {}, 6144],
  [{ context: 0, output: 8_000 }, {}, 0]
])("leaves room for the answer in a window of %j", (limit, compaction, expected) => {
  assert.strictEqual(usable({ cfg: { compaction }, model: { limit }, outputTokenMax: undefined }), expected)
})

it.each([
  [{ context: 200_000, output: 32_000 }, 168_000],
  [{ context: 32_768, output: 0 }, 24_576],
  [{ context: 16_384, output: 8000 }, 12_288],
  [{ context: 16_384, output: 0 }, 16_384],
  [{ context: 10_240, output: 0 }, 10_240]
])("asks for a summary in a window of %j once %i tokens are used", (limit, full) => {
  const isFull = (input: number) =>
    isOverflow({ cfg: {}, model: { limit }, outputTokenMax: undefined, tokens: { ...EmptyTokens, input } })
  assert.deepStrictEqual([isFull(full - 1), isFull(full)], [false, true])
})

it("uses the smaller window of our own provider for a request with a picture", () => {
  const limit = { context: 200_000, input: 180_000, output: 32_000 }
  const visionLimit = { context: 64_000, output: 8000 }
  const limitOf = (providerID: string, mediaType: string) => {
    const model = {
      providerID,
      limit,
      capabilities: { input: { image: true } },
      options: { quorvelPlan: { visionLimit } }
    }
    const message: ModelMessage = { role: "user", content: [{ type: "file", mediaType, data: "AAAA" }] }
    return modelForMessages(model as unknown as ProviderModel, [message]).limit
  }
  assert.deepStrictEqual(
    [limitOf("quorvel", "image/png"), limitOf("quorvel", "application/pdf"), limitOf("other", "image/png")],
    [visionLimit, limit, limit]
  )
})

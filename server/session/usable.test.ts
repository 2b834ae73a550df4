import { assert, it } from "vitest"
import { usable } from "#server/session/usable.ts"

it.each([
  [{ context: 200_000, output: 32_000 }, {}, 168_000],
  [{ context: 200_000, input: 180_000, output: 32_000 }, { reserved: 20_000 }, 160_000],
  [{ context: 200_000, input: 180_000, output: 8_000 }, {}, 172_000],
  [{ context: 128_000, output: 0 }, {}, 96_000],
  [{ context: 0, output: 8_000 }, {}, 0]
])("leaves room in %j", (limit, compaction, expected) => {
  assert.strictEqual(usable({ cfg: { compaction }, model: { limit }, outputTokenMax: undefined }), expected)
})

import { assert, it } from "@effect/vitest"
import { isSimilar, levenshtein } from "#server/tool/edit/similarity.ts"

it("computes the edit distance, exactly up to the limit", () => {
  const cases = [
    ["kitten", "sitting", 3],
    ["", "三十", 2],
    ["abcdef", "bcdefa", 2],
    ["样本", "样本", 0]
  ] as const
  for (const [one, other, distance] of cases) {
    assert.strictEqual(levenshtein(one, other), distance)
    assert.strictEqual(levenshtein(other, one, distance), distance)
    if (distance > 0) assert.isAbove(levenshtein(one, other, distance - 1), distance - 1)
  }
})

it("finds a long paragraph similar after a few changes, and gives up on extremely long lines", () => {
  const paragraph = "我们测量了三十个样本的温度。".repeat(200)
  assert.isTrue(isSimilar(paragraph, `首先，${paragraph.slice(0, -5)}湿度。`))
  assert.isFalse(isSimilar(paragraph, "完全不同的一段文字，没有共同之处。".repeat(160)))
  const endless = "a,b;".repeat(500_000)
  assert.isFalse(isSimilar(`x${endless}`, `${endless}y`))
})

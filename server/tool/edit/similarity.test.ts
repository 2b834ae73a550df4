import { assert, it } from "@effect/vitest"
import { isSimilar, levenshtein } from "#server/tool/edit/similarity.ts"

it("counts the changes from one text to another, as far as they matter", () => {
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

it("takes a long paragraph for the same after a few changes, and a line without end only when it is the same", () => {
  const paragraph = "我们测量了三十个样本的温度。".repeat(200)
  assert.isTrue(isSimilar(paragraph, `首先，${paragraph.slice(0, -5)}湿度。`))
  assert.isFalse(isSimilar(paragraph, "完全不同的一段文字，没有共同之处。".repeat(160)))
  const endless = "a,b;".repeat(500_000)
  assert.isFalse(isSimilar(`x${endless}`, `${endless}y`))
})

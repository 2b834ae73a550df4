/*
 * Checks how long text and data are cut to a budget of lines, bytes or characters. The cases cover
 * the split between beginning and end, characters of several bytes at a cut, and budgets too small
 * for anything but the marker.
 */
import { assert, describe, it } from "@effect/vitest"
import { boundedPreview, preview, shortenData } from "#server/tool/v2/output-preview.ts"

describe("preview keeps the beginning and the end", () => {
  it.each<[string, number, number, string, string]>([
    // text, lines, bytes, head, tail
    ["1\n2\n3", 3, 9, "1\n2\n3", ""],
    ["1\n2\n3\n4\n5", 3, 9, "1\n2", "5"],
    ["1\n2", 1, 9, "1", ""],
    ["123456789", 9, 5, "123", "89"],
    // Characters of three bytes are not split.
    ["论文论文", 9, 8, "论", "文"]
  ])("%j in %d lines and %d bytes", (text, lines, bytes, head, tail) => {
    assert.deepStrictEqual(preview(text, lines, bytes), { head, tail })
  })

  it("stays within both limits including the marker, or returns only the marker", () => {
    const text = "一行字\n".repeat(50)
    for (const [lines, bytes] of [
      [5, 100],
      [6, 60],
      [20, 30],
      [9, 1000]
    ] as const) {
      const shown = boundedPreview(text, "...", lines, bytes)
      assert.isAtMost(shown.split("\n").length, lines)
      assert.isAtMost(Buffer.byteLength(shown), bytes)
      assert.notInclude(shown, "\uFFFD")
      assert.match(shown, /^一.*\n\n\.\.\./s)
    }
    // The two separators take 4 of the 5 lines, which leaves one for the text and so no tail.
    assert.strictEqual(boundedPreview(text, "...", 5, 100), "一行字\n\n...")
    assert.strictEqual(boundedPreview(text, "12\n34", 4, 100), "12\n34")
    // Four bytes can't hold the marker of six, so it is cut itself, after a whole character.
    assert.strictEqual(boundedPreview(text, "论文", 9, 4), "论")
  })
})

it("excerpt shortens data without changing its structure", () => {
  const data = { name: "甲".repeat(6), list: ["1234", "5678", "9"], last: true }
  // The name uses 6 of 14. Each list item costs 1 besides its text, so "1234" leaves 3, "5678"
  // keeps two characters and "9" is dropped.
  assert.deepStrictEqual(shortenData(data, 14), { name: "甲".repeat(6), list: ["1234", "56"], last: true })
})

/*
 * Checks the cuts at exact byte limits, with Chinese characters that take three bytes each in
 * UTF-8.
 */
import { expect, it } from "vitest"
import { truncateLogs, truncateValue } from "#server/codemode/output.ts"

// The JSON quotes count: 论文论 takes 9 + 2 = 11 bytes and loses its closing quote, while 论文ab takes
// exactly 10.
it.each([
  [
    "abcdefghijklmnop",
    '"abcdefghi [result truncated: 18 bytes exceeds the 10-byte output limit; return a smaller value]'
  ],
  ["论文论文", '"论文论 [result truncated: 14 bytes exceeds the 10-byte output limit; return a smaller value]'],
  ["论文论", '"论文论 [result truncated: 11 bytes exceeds the 10-byte output limit; return a smaller value]'],
  ["论文ab", "论文ab"],
  [undefined, undefined]
])("truncates %s to ten bytes", (value, expected) => {
  expect(truncateValue(value, 10).value).toBe(expected)
})

// Each line costs one byte extra: 论文 needs 7 of 6, and "a" isn't tried after it.
it.each([
  [["abc", "def"], 3, 8, ["abc", "def", "[logs truncated: showing 2 of 3 lines]"]],
  [["论文", "a"], 2, 6, ["[logs truncated: showing 0 of 2 lines]"]],
  [["abc", "def"], 2, 8, ["abc", "def"]],
  [[], 0, 0, []]
])("keeps the first log lines that fit: %j of %i in %i bytes", (lines, total, maxBytes, expected) => {
  expect(truncateLogs(lines, total, maxBytes).lines).toEqual(expected)
})

import { expect, test } from "vitest"
import { smallestChange } from "#common/latex/change.ts"

test.for<[before: string, after: string, change: [from: number, to: number, insert: string] | undefined]>([
  ["abc", "abc", undefined],
  ["abc", "abXc", [2, 2, "X"]],
  ["aaa", "aa", [2, 3, ""]],
  ["abab", "ab", [2, 4, ""]],
  ["", "方法", [0, 0, "方法"]],
  // Two characters with the same first surrogate, then two with the same second one.
  ["a𝑥b", "a𝑦b", [1, 3, "𝑦"]],
  ["a\u{20000}b", "a\u{20400}b", [1, 3, "\u{20400}"]],
  ["𝑥", "𝑦𝑥", [0, 0, "𝑦"]]
])("the smallest change from %j to %j", ([before, after, change]) => {
  expect(smallestChange(before, after)).toEqual(change && { from: change[0], to: change[1], insert: change[2] })
})

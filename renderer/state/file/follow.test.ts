/*
 * Checks where followLines puts a single line after text around it was inserted, removed or
 * changed. Each character of the strings stands for one line.
 */
import { expect, test } from "vitest"
import { followLines } from "./follow.ts"

test.for([
  ["甲乙丙丁", "甲乙丙丁戊", 2, 2],
  ["甲乙丙丁", "新甲乙丙丁", 2, 3],
  ["甲乙丙丁", "丙丁", 3, 1],
  ["甲乙丙丁", "甲新乙丙改", 2, 3],
  ["甲乙丙丁", "甲改丙丁", 2, 2],
  ["甲（乙）丙（丁）戊", "新甲新（乙）丙（丁）改", 6, 8],
  ["甲乙丙丁", "甲", 3, 1],
  ["甲乙", "", 2, 1]
] as const)("in %s, which is now %s, line %i is line %i", ([before, now, line, wanted]) => {
  expect(followLines({ start: line, end: line }, [...before], [...now])).toEqual({ start: wanted, end: wanted })
})

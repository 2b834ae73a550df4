/*
 * Tests that lines are found again after an edit, by anchoring them in the old text and searching
 * the new one. The table covers small edits with one character per line; the other tests cover
 * long text and repeated paragraphs.
 */
import { expect, test } from "vitest"
import { anchorLines, findLines } from "#renderer/state/file/anchor.ts"

/** Each character is a line, and "_" is a blank line. */
const text = (lines: string) => [...lines].map((line) => (line === "_" ? "" : line))

test.for([
  ["甲乙丙丁", "甲乙丙丁戊", 2, 2, [2, 2]],
  ["甲乙丙丁", "甲新新新乙丙丁", 2, 3, [5, 6]],
  ["甲乙丙丁", "丙丁", 3, 3, [1, 1]],
  ["甲乙丙丁", "甲新乙丙改", 2, 2, [3, 3]],
  ["甲乙丙丁", "甲改丙丁", 2, 2, [2, 2]],
  ["甲_乙_丙", "新甲_改改_丙", 3, 3, [4, 5]],
  ["甲乙丙丁", "新乙改丁", 1, 3, [1, 3]],
  ["甲（乙）丙（丁）戊", "新甲新（乙）丙（丁）改", 6, 6, [8, 8]],
  ["甲_乙_丙", "甲_丙", 3, 3, undefined],
  ["甲_乙_丙_乙_丁", "甲_丙_乙_丁", 3, 3, undefined],
  ["甲乙丙", "新乙新", 2, 2, undefined],
  ["甲乙", "", 2, 2, undefined],
  ["甲", "新甲", 1, 1, [2, 2]]
] as const)("after %s was changed to %s, lines %i to %i are found at %j", ([before, now, start, end, wanted]) => {
  const found = findLines(anchorLines(text(before), { start, end }), { start, end }, text(now))
  expect(found && [found.start, found.end]).toEqual(wanted)
})

test("a paragraph is found among other neighbours, and a chapter by its first lines and the lines after it", () => {
  const paragraph = "夜间热岛强度在近二十年里逐年上升，其中以冬季最为明显。"
  const single = { start: 2, end: 2 }
  expect(findLines(anchorLines(["甲", paragraph, "乙"], single), single, ["丙", "丁", paragraph])?.start).toBe(3)
  // Eight Chinese characters count as 24 and the full stop as one, so 25 just passes the limit of
  // 24.
  const short = "绿地能使城市降温。"
  expect(findLines(anchorLines(["甲", short, "乙"], single), single, ["甲", "丙", "丁", short, "戊"])?.start).toBe(4)

  const chapter = Array.from({ length: 300 }, (_, index) => `第 ${index} 句`)
  const whole = { start: 2, end: 301 }
  const anchor = anchorLines(["甲", ...chapter, "乙"], whole)
  expect(findLines(anchor, whole, ["新", "甲", ...chapter, "新", "乙"])).toEqual({ start: 3, end: 303 })
})

test("if a paragraph occurs twice, the other occurrence is never found instead of the chosen one", () => {
  const twin = "夜间热岛强度在近二十年里逐年上升，其中以冬季最为明显。"
  const second = { start: 5, end: 5 }
  const anchor = anchorLines(["引言", twin, "方法", "结论", twin, "致谢"], second)
  // The remaining twin has none of the stored neighbours, and nothing is left between 结论 and 致谢.
  expect(findLines(anchor, second, ["引言", twin, "方法", "结论", "致谢"])).toBeUndefined()
  const edited = ["新", "引言", twin, "方法", "结论", "改过的一句。", "致谢"]
  expect(findLines(anchor, second, edited)).toEqual({ start: 6, end: 6 })
})

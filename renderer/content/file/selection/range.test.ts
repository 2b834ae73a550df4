/*
 * Checks how a range is put into display order and which lines it covers, using a plain function
 * in place of a drawn diff.
 */
import { expect, test } from "vitest"
import { fixDiffSelection, lineInSelectedRange, type RowIndex } from "#renderer/content/file/selection/range.ts"

/**
 * Row numbers put deletions 100 rows below additions of the same number, so row order can differ
 * from line order; lines above 50 have no row.
 */
const newBeforeOld: RowIndex = ({ lineNumber, side }) =>
  lineNumber > 50 ? undefined : lineNumber + (side === "deletions" ? 100 : 0)

// In the third case the ends are rows 12 and 103, so the range stays as it is although its line
// numbers fall.
test.for([
  [
    { start: 7, end: 4 },
    { start: 4, end: 7 }
  ],
  [
    { start: 12, side: "deletions", end: 3, endSide: "additions" },
    { start: 3, side: "additions", end: 12, endSide: "deletions" }
  ],
  [
    { start: 12, side: "additions", end: 3, endSide: "deletions" },
    { start: 12, side: "additions", end: 3, endSide: "deletions" }
  ],
  [{ start: 1, end: 51 }, null]
] as const)("%j in display order is %j", ([range, fixed]) =>
  expect(fixDiffSelection(range, newBeforeOld)).toEqual(fixed)
)

test("the ends of a range across both sides count only on their own side", () => {
  const range = { start: 3, side: "deletions", end: 5, endSide: "additions" } as const
  const inside = (side: "additions" | "deletions") =>
    [2, 3, 4, 5, 6].filter((line) => lineInSelectedRange(range, line, side))
  expect([inside("deletions"), inside("additions")]).toEqual([
    [3, 4],
    [4, 5]
  ])
})

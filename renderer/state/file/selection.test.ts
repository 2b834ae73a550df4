/*
 * Checks that a selection made upwards comes back with its lines swapped and each side still
 * attached to its own line.
 */
import { expect, test } from "vitest"
import { normalizeSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"

test.each<[SelectedLineRange, SelectedLineRange]>([
  [
    { start: 9, end: 3, side: "additions", endSide: "deletions" },
    { start: 3, end: 9, side: "deletions", endSide: "additions" }
  ],
  [
    { start: 9, end: 3, side: "additions" },
    { start: 3, end: 9, side: "additions" }
  ]
])("the upward selection %j is normalized to run downwards", (range, expected) => {
  // The strict comparison also fails on an `endSide` that is present but undefined, so the second
  // case requires the key to be left out.
  expect(normalizeSelectedLines(range)).toStrictEqual(expected)
})

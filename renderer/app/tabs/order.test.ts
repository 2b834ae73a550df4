/*
 * Covers two pure helpers on plain keys: reordering with hidden tabs, and stepping with
 * wrap-around.
 */
import { expect, test } from "vitest"
import { adjacentTabKey, mergeVisibleTabOrder } from "#renderer/app/tabs/order.ts"

test("a hidden tab keeps its position when the others are reordered", () => {
  // "h" is hidden at index 1, so the new order fills only 0, 2 and 3.
  expect(mergeVisibleTabOrder(["a", "h", "b", "c"], ["a", "b", "c"], ["c", "a", "b"])).toEqual(["c", "h", "a", "b"])
})

test.each([
  ["a", -1, "c"],
  ["c", 1, "a"],
  ["x", 1, undefined],
  [undefined, 1, undefined]
])("the tab at an offset from %s by %i is %s", (current, offset, next) => {
  expect(adjacentTabKey(["a", "b", "c"], current, offset)).toBe(next)
})

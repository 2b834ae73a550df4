import { expect, test } from "vitest"
import { adjacentTabKey, mergeVisibleTabOrder } from "#renderer/app/tabs/order.ts"

test("a tab that is not shown keeps its place when the others are reordered", () => {
  expect(mergeVisibleTabOrder(["a", "h", "b", "c"], ["a", "b", "c"], ["c", "a", "b"])).toEqual(["c", "h", "a", "b"])
})

test.each([
  ["a", -1, "c"],
  ["c", 1, "a"],
  ["x", 1, undefined],
  [undefined, 1, undefined]
])("from %s by %i comes %s", (current, offset, next) => {
  expect(adjacentTabKey(["a", "b", "c"], current, offset)).toBe(next)
})

/*
 * Checks `pointerPath` on a falling line, where some coordinates aren't whole before rounding.
 */
import { expect, test } from "vitest"
import { pointerPath } from "#desktop/browser/automation/pointer.ts"

test("the pointer moves in a straight line with 45 integer positions, including both ends", () => {
  const path = pointerPath({ x: 10, y: 100 }, { x: 98, y: 1 })
  expect(path).toHaveLength(45)
  // At index 22, halfway, y is 100 - 49.5 = 50.5, which rounds to 51.
  expect([path[0], path[1], path[22], path[44]]).toEqual([
    { x: 10, y: 100 },
    { x: 12, y: 98 },
    { x: 54, y: 51 },
    { x: 98, y: 1 }
  ])
})

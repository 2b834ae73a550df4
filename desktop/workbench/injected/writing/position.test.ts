/*
 * Checks the placement beside the button together with the clamping to the window, in the order in
 * which the dock applies them.
 */
import { expect, test } from "vitest"
import { positionBesideButton, positionWithinWindow } from "#desktop/workbench/injected/writing/position.ts"

const panel = { width: 264, height: 200 }

// At y 500 the panel goes to 500 - 200 - 8 = 292, and at x 700 to 700 + 32 - 264 = 468.
test.each([
  ["in the left half", { x: 30, y: 500 }, { x: 30, y: 292 }],
  ["in the right half", { x: 700, y: 500 }, { x: 468, y: 292 }],
  ["with no room above", { x: 30, y: 100 }, { x: 30, y: 140 }],
  ["with just enough room above", { x: 30, y: 216 }, { x: 30, y: 8 }],
  ["outside the window", { x: -50, y: 5000 }, { x: 8, y: 352 }]
])("the panel of a button %s", (_, button, expected) => {
  const window = { width: 800, height: 600 }
  expect(positionWithinWindow(positionBesideButton(button, panel, window), panel, window)).toEqual(expected)
})

test("if the window is narrower than the panel, the panel's left edge stays visible", () => {
  expect(positionWithinWindow({ x: 700, y: 20 }, panel, { width: 200, height: 600 })).toEqual({ x: 8, y: 20 })
})

/*
 * Checks the arithmetic that keeps a window within a display's work area and limits its minimum
 * size there.
 */
import { expect, test } from "vitest"
import { fitInto, minimumSizeOn } from "#desktop/shell/window/fit.ts"

const laptop = { x: 0, y: 30, width: 1440, height: 870 }

// For the window that stood lower, x is limited to 0 + 1440 - 1280 = 160, and y to 30 + 870 - 800
// = 100.
test.for([
  ["lies within it", { x: 100, y: 50, width: 1280, height: 800 }, { x: 100, y: 50, width: 1280, height: 800 }],
  ["stood lower", { x: 330, y: 215, width: 1280, height: 800 }, { x: 160, y: 100, width: 1280, height: 800 }],
  ["stood to the left", { x: -1900, y: 0, width: 1280, height: 800 }, { x: 0, y: 30, width: 1280, height: 800 }],
  ["is larger", { x: 200, y: 100, width: 2000, height: 1300 }, laptop]
] as const)("a window that %s is whole on the display that is left", ([, window, expected]) =>
  expect(fitInto(laptop, window)).toEqual(expected)
)

// Half of 1366 is 683, which is below the usual 800, and 492 is below the usual 600.
test.for([
  [
    { width: 1920, height: 1040 },
    { width: 800, height: 600 }
  ],
  [
    { width: 1366, height: 728 },
    { width: 683, height: 600 }
  ],
  [
    { width: 960, height: 492 },
    { width: 480, height: 492 }
  ]
])("a window fits beside another one on a display of %o", ([area, expected]) =>
  expect(minimumSizeOn(area!)).toEqual(expected)
)

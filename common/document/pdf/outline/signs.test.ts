import { expect, test } from "vitest"
import { isMisread, signOfOutline } from "#common/document/pdf/outline/signs.ts"

/** The x and y of each corner of a line around a character, in letter heights. */
type Corners = readonly number[]

/** What is read for a character that a font declares `text`. */
function read(text: string, lines: readonly Corners[]) {
  const outline = lines.flatMap((corners) => {
    const points = corners.flatMap((x, index) => (index % 2 === 0 ? [index === 0 ? 0 : 1, x, corners[index + 1]!] : []))
    return [...points, 4]
  })
  const sign = signOfOutline(outline)
  return sign !== undefined && isMisread(text, sign) ? sign : text
}

function box(left: number, bottom: number, width: number, height: number): Corners {
  const right = left + width
  const top = bottom + height
  return [left, bottom, right, bottom, right, top, left, top]
}
const circle = (x: number, y: number, width: number, height: number, direction = 1): Corners =>
  Array.from({ length: 16 }, (_, step) => (direction * step * Math.PI) / 8).flatMap((angle) => [
    x + (width / 2) * Math.cos(angle),
    y + (height / 2) * Math.sin(angle)
  ])
const mirror = (corners: Corners) => corners.map((number, index) => (index % 2 === 0 ? 0.7 - number : number))

const WEDGE = [0.06, 0.24, 0.6, 0, 0.6, 0.06, 0.2, 0.26, 0.6, 0.46, 0.6, 0.52, 0.06, 0.28]
const OPENING = [
  0.3, -0.2, 0.16, 0, 0.1, 0.25, 0.16, 0.5, 0.3, 0.7, 0.27, 0.7, 0.1, 0.5, 0.03, 0.25, 0.1, 0, 0.27, -0.2
]
const SLASH = [0.06, -0.2, 0.11, -0.2, 0.44, 0.74, 0.39, 0.74]
const PLUS = [box(0.06, 0.23, 0.6, 0.05), box(0.335, -0.05, 0.05, 0.6)]

const SUM = [
  0.05, -0.2, 0.65, -0.2, 0.65, -0.14, 0.15, -0.14, 0.4, 0.25, 0.15, 0.64, 0.65, 0.64, 0.65, 0.7, 0.05, 0.7
].concat([0.05, 0.64, 0.32, 0.25, 0.05, -0.14])

test.each<[declared: string, drawn: readonly Corners[], expected: string]>([
  ["P", [SUM], "∑"],
  ["2", [box(0.06, 0.23, 0.6, 0.05)], "−"],
  ["¼", [box(0.06, 0.35, 0.6, 0.05), box(0.06, 0.15, 0.6, 0.05)], "="],
  ["b", [WEDGE], "<"],
  ["N", [mirror(WEDGE)], ">"],
  ["V", [WEDGE, box(0.06, -0.12, 0.54, 0.05)], "≤"],
  ["þ", PLUS, "+"],
  ["6", [...PLUS, box(0.06, -0.15, 0.6, 0.05)], "±"],
  ["ð", [OPENING], "("],
  ["Þ", [mirror(OPENING)], ")"],
  ["j", [box(0.1, -0.25, 0.04, 1)], "|"],
  ["=", [SLASH], "/"],
  ["8", [circle(0.2, 0.55, 0.3, 0.3), circle(0.2, 0.55, 0.22, 0.22, -1)], "°"],
  [":", [circle(0.14, 0.05, 0.1, 0.1)], "."]
])("a font's %s is the sign that it draws", (declared, drawn, expected) => {
  expect(read(declared, drawn)).toBe(expected)
})

const ITALIC_L = [0.06, 0, 0.13, 0, 0.27, 0.7, 0.2, 0.7]
/** Thin and bent like a parenthesis. */
const COMMA = [0.02, -0.18, 0.01, -0.17, 0.03, -0.162, 0.05, -0.138, 0.062, -0.106, 0.07, -0.068, 0.07, -0.046].concat([
  0.091, -0.047, 0.09, -0.08, 0.08, -0.11, 0.07, -0.137, 0.05, -0.16
])
const LETTER_X = [
  0.04, 0, 0.12, 0, 0.26, 0.19, 0.4, 0, 0.48, 0, 0.3, 0.24, 0.46, 0.45, 0.38, 0.45, 0.26, 0.29, 0.14, 0.45
]

test.each<[declared: string, drawn: readonly Corners[]]>([
  ["l", [box(0.08, 0, 0.08, 0.7)]],
  ["l", [ITALIC_L]],
  ["I", [box(0.08, 0, 0.08, 0.7)]],
  [
    "I",
    [
      [
        0, 0, 0.3, 0, 0.3, 0.05, 0.19, 0.05, 0.19, 0.65, 0.3, 0.65, 0.3, 0.7, 0, 0.7, 0, 0.65, 0.11, 0.65, 0.11, 0.05,
        0, 0.05
      ]
    ]
  ],
  ["1", [[0.22, 0, 0.3, 0, 0.3, 0.7, 0.24, 0.7, 0.08, 0.6, 0.08, 0.53, 0.22, 0.6]]],
  ["7", [[0.1, 0, 0.18, 0, 0.46, 0.64, 0.46, 0.7, 0.04, 0.7, 0.04, 0.63, 0.38, 0.63]]],
  ["i", [box(0.08, 0, 0.08, 0.48), circle(0.12, 0.65, 0.1, 0.1)]],
  ["o", [circle(0.28, 0.23, 0.48, 0.48), circle(0.28, 0.23, 0.36, 0.36, -1)]],
  ["0", [circle(0.25, 0.34, 0.42, 0.7), circle(0.25, 0.34, 0.3, 0.58, -1)]],
  ["x", [LETTER_X]],
  [
    "c",
    [
      [
        0.44, 0.08, 0.25, 0, 0.08, 0.1, 0.04, 0.24, 0.08, 0.38, 0.25, 0.48, 0.44, 0.4, 0.4, 0.34, 0.25, 0.41, 0.13,
        0.24, 0.25, 0.07, 0.4, 0.14
      ]
    ]
  ],
  ["L", [[0.08, 0, 0.5, 0, 0.5, 0.07, 0.16, 0.07, 0.16, 0.7, 0.08, 0.7]]],
  ["T", [[0.22, 0, 0.3, 0, 0.3, 0.63, 0.5, 0.63, 0.5, 0.7, 0.02, 0.7, 0.02, 0.63, 0.22, 0.63]]],
  [
    "E",
    [
      [
        0.08, 0, 0.48, 0, 0.48, 0.07, 0.16, 0.07, 0.16, 0.33, 0.44, 0.33, 0.44, 0.4, 0.16, 0.4, 0.16, 0.63, 0.48, 0.63,
        0.48, 0.7, 0.08, 0.7
      ]
    ]
  ],
  ["-", [box(0.04, 0.2, 0.25, 0.07)]],
  [",", [COMMA]],
  ["\\", [box(0.1, -0.1, 0.04, 0.85)]],
  ["ˍ", [box(0.05, -0.15, 0.3, 0.05)]],
  ["–", [box(0, 0.22, 0.5, 0.05)]],
  ["一", [box(0.05, 0.35, 0.9, 0.06)]],
  ["二", [box(0.15, 0.6, 0.7, 0.06), box(0.05, 0.05, 0.9, 0.06)]],
  ["丨", [box(0.47, -0.1, 0.06, 0.95)]],
  ["口", [box(0.15, 0, 0.7, 0.7), [0.22, 0.07, 0.22, 0.63, 0.78, 0.63, 0.78, 0.07]]],
  ["Ξ", [box(0.05, 0.63, 0.5, 0.07), box(0.1, 0.32, 0.4, 0.07), box(0.05, 0, 0.5, 0.07)]],
  ["ﬁ", [box(0.1, 0, 0.07, 0.7), box(0.02, 0.4, 0.4, 0.06), box(0.36, 0, 0.07, 0.44)]]
])("a font's %s that looks like one stays as it is", (declared, drawn) => {
  expect(read(declared, drawn)).toBe(declared)
})

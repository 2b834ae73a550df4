import type { TextItem } from "pdfjs-dist/types/src/display/api.js"
import { expect, test } from "vitest"
import { inReadingOrder } from "#common/document/pdf/reading-order.ts"

/** Pieces in the order in which they are drawn, and where each of them begins, in letters of half their height. */
type Drawn = [str: string, place: number]

const widthOf = (str: string) => [...str].reduce((sum, letter) => sum + (letter > "\u2fff" ? 2 : 1), 0)
const itemOf = ([str, place]: Drawn): TextItem => ({
  str,
  dir: "ltr",
  width: 5 * widthOf(str),
  height: 10,
  transform: [10, 0, 0, 10, 50 + 5 * place, 500],
  fontName: "",
  hasEOL: false
})

const textOf = (drawn: readonly Drawn[]) =>
  inReadingOrder(drawn.map(itemOf))
    .map(({ str }) => str)
    .join("")
    .trim()

test.each<[name: string, drawn: Drawn[], expected: string]>([
  [
    "behind squeezed punctuation",
    [
      ["由式（1）", 0],
      ["得", 8],
      ["1.77", 14],
      ["SST", 10],
      ["=", 13]
    ],
    "由式（1）得SST=1.77"
  ],
  [
    "before a squeezed bracket",
    [
      ["1.77", 4],
      ["SST", 0],
      ["=", 3],
      ["（见表）", 7]
    ],
    "SST=1.77（见表）"
  ],
  [
    "with much space before its sign",
    [
      ["0.91", 5],
      ["=", 3.5],
      ["R", 0]
    ],
    "R = 0.91"
  ]
])("a formula %s is read from left to right", (_, drawn, expected) => {
  expect(textOf(drawn)).toBe(expected)
})

test("numbers that overlap, such as those at a short axis, keep their digits and are apart", () => {
  const years: Drawn[] = [
    ["1992", 0],
    ["2002", 3],
    ["2012", 6]
  ]
  expect(textOf(years)).toBe("1992 2002 2012")
})

test("the second line of a cell that is too low for it stays apart from the next row", () => {
  const [cell, next] = (
    [
      ["100", 0],
      ["150", 0]
    ] satisfies Drawn[]
  ).map(itemOf) as [TextItem, TextItem]
  const read = inReadingOrder([cell, { ...next, transform: next.transform.with(5, 497) }])
  expect(read.map(({ str, hasEOL }) => [str, hasEOL])).toEqual([
    ["100", true],
    ["150", false]
  ])
})

test("a column of names in the margin is not drawn into the text beside it", () => {
  const read = inReadingOrder(
    (
      [
        ["the text", 6],
        ["<note>", -2]
      ] satisfies Drawn[]
    ).map(itemOf)
  )
  expect(read.map(({ str }) => str.trim()).filter(Boolean)).toEqual(["the text", "<note>"])
})

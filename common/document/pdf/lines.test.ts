import { expect, test } from "vitest"
import { joinLines, joinPages } from "#common/document/pdf/lines.ts"
import type { Line } from "#common/document/pdf/table.ts"

const lineOf = (text: string, left: number, row: number): Line => ({
  cells: [{ text, left, right: left + 5 * text.length, bottom: 700 - 12 * row }],
  left,
  bottom: 700 - 12 * row,
  height: 10
})

/** The lines of a page with columns that begin at the same height. */
const columns = (...texts: string[][]) =>
  texts.flatMap((lines, column) => lines.map((text, row) => lineOf(text, 50 + 250 * column, row)))

test.each([
  [
    "a Chinese sentence continues in the next column",
    [["公园越大，", "降温的范围"], ["越远。"]],
    "公园越大，降温的范围越远。"
  ],
  [
    "an English sentence continues in the next column",
    [["Large parks cool", "the air"], ["around them."]],
    "Large parks cool the air around them."
  ],
  [
    "a finished sentence is not joined with the next column",
    [["公园越大，", "范围越远。"], ["结论如下。"]],
    "公园越大，范围越远。\n结论如下。"
  ],
  [
    "a compound that is split at its own hyphen keeps the hyphen",
    [["A phase-locked loop and a phase-", "locked oscillator are con-", "nected."]],
    "A phase-locked loop and a phase-locked oscillator are connected."
  ]
])("%s", (_, texts, joined) => expect(joinLines(columns(...texts))).toBe(joined))

test("paragraphs of a single line, such as the parties of a judgment, are not joined", () => {
  const page = [
    [70, "原告：林某某。①"],
    [70, "被告：江州体检中心。"],
    [70, "本院认为，被告没有"],
    [50, "采取安全措施。"]
  ] as const
  const lines = page.map(([left, text], row) => lineOf(text, left, row))
  expect(joinLines(lines)).toBe("原告：林某某。①\n被告：江州体检中心。\n本院认为，被告没有采取安全措施。")
})

test("a word that is broken at the end of a page is whole on that page, also above a footer and below a header", () => {
  expect(
    joinPages(["A document about the docu-\n12", "Lan Zhou\nment, which ends in semi-\n13", "conductor physics."])
  ).toEqual(["A document about the document,\n12", "Lan Zhou\nwhich ends in semiconductor\n13", "physics."])
})

/** A line of cells, each with its place, and with its height above the line if it has another baseline. */
const rowOf = (row: number, ...cells: [text: string, left: number, right: number, rise?: number][]): Line => ({
  cells: cells.map(([text, left, right, rise = 0]) => ({ text, left, right, bottom: 700 - 12 * row + rise })),
  left: cells[0]![1],
  bottom: 700 - 12 * row,
  height: 10
})

test("a label with a part on another baseline takes no column from the rows above it", () => {
  const table = [
    rowOf(0, ["(1)", 150, 165], ["(2)", 200, 215], ["(3)", 250, 265]),
    rowOf(1, ["Population", 50, 100], ["1.2", 200, 215], ["0.9", 250, 265]),
    rowOf(2, ["∑", 50, 60], ["f(0)", 65, 85, 6], ["47", 150, 160], ["608", 250, 265])
  ]
  expect(joinLines(table)).toBe("\t(1)\t(2)\t(3)\nPopulation\t\t1.2\t0.9\n∑ f(0)\t47\t\t608")
})

test("what is behind a fraction is no cell of the table above", () => {
  const lines = [
    rowOf(0, ["a", 50, 100], ["b", 110, 180], ["c", 200, 290]),
    rowOf(3, ["t = 3p", 50, 100]),
    rowOf(3.55, ["m x (e", 90, 150]),
    rowOf(3, ["− d)", 155, 180], ["(5)", 270, 290])
  ]
  expect(joinLines(lines)).toBe("a b c\nt = 3p\nm x (e − d) (5)")
})

test("a cell beside several rows doesn't keep the first of them from being read as one", () => {
  const row = (at: number, name: string, value: string) => [
    rowOf(at, [name, 50, 100], ["4.0", 150, 165], ["Interest", 200, 240, 6]),
    { ...rowOf(at, ["Only", 200, 225, -6], [value, 300, 315]), bottom: 694 - 12 * at }
  ]
  const heading = rowOf(-1.6, ["Term", 50, 75], ["Rate", 150, 170], ["Type", 200, 220], ["Rate", 300, 320])
  const table = [heading, ...row(0, "1 Year", "4.7"), rowOf(4, ["Partial", 350, 385]), ...row(3, "2 Years", "4.4")]
  expect(joinLines(table).split("\n")[1]).toBe("1 Year\t4.0\tInterest Only\t4.7")
})

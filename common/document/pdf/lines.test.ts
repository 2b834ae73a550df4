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

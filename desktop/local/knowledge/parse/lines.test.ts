import { expect, test } from "vitest"
import { joinLines, type Line } from "./lines.ts"

/** Two columns of a page, the second beginning where the first did. */
const columns = (...texts: string[][]) =>
  texts.flatMap((lines, column) =>
    lines.map((text, row): Line => ({ text, left: 50 + 250 * column, bottom: 700 - 12 * row, height: 10 }))
  )

test.each([
  ["a sentence goes on in the next column", [["公园越大，", "降温的范围"], ["越远。"]], "公园越大，降温的范围越远。"],
  [
    "so does an English one",
    [["Large parks cool", "the air"], ["around them."]],
    "Large parks cool the air around them."
  ],
  ["one that has ended does not", [["公园越大，", "范围越远。"], ["结论如下。"]], "公园越大，范围越远。\n结论如下。"],
  [
    "a compound that breaks at its own hyphen keeps it",
    [["A phase-locked loop and a phase-", "locked oscillator are con-", "nected."]],
    "A phase-locked loop and a phase-locked oscillator are connected."
  ]
])("%s", (_, texts, joined) => expect(joinLines(columns(...texts))).toBe(joined))

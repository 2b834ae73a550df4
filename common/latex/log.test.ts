/*
 * Checks that excerptLatexLog keeps the errors of TeX, Biber and BibTeX within a length limit, and
 * the end of a log that has none.
 */
import { expect, test } from "vitest"
import { excerptLatexLog } from "#common/latex/log.ts"

/**
 * Far longer than the limit of 100 below, so an error between two such blocks survives only if the
 * text before it is dropped.
 */
const noise = "(./章/一.tex [1]) Underfull \\hbox\n".repeat(50)

test.for([
  ["an error with its file", `${noise}./章/二.tex:3: Undefined control sequence.\nl.3 \\foo`, "二.tex:3"],
  ["an error without a file", `${noise}! Emergency stop.\n${noise}`, "! Emergency"],
  ["no error", `${noise}The memory is exhausted`, "The memory is exhausted"],
  ["a short log", "! Emergency stop.", "! Emergency stop."],
  ["an error of Biber", `${noise}ERROR - Cannot find 'refs.bib'!\nINFO - ERRORS: 1\n${noise}`, "'refs.bib'"],
  ["one of BibTeX", `${noise}I was expecting a ","---line 2 of file refs.bib\n : @book\n${noise}`, "refs.bib\n : @book"]
] as const)("%s stays in the excerpt of a log", ([, log, kept]) => {
  const excerpt = excerptLatexLog(log, 100)
  expect(excerpt).toContain(kept)
  expect(excerpt.length).toBeLessThanOrEqual(100)
})

test("only the errors of a log are kept, with their places", () => {
  const packages = "(/usr/share/tex/natbib.sty\nPackage: natbib 2010/09/13\n)\n"
  const warnings = "\nPackage natbib Warning: Citation `li2021' on page 1 undefined on input line 5.\n".repeat(20)
  // Each text is exactly what one match should cover: up to the line after "l.45" or "l.60". After
  // "l.60" that line is empty, hence the final line break, without which the comparison would
  // fail.
  const errors = [
    "./a.tex:45: Undefined control sequence.\nl.45 the city \\citys\n                   {x}",
    "! LaTeX Error: Environment figur undefined.\n\nSee the manual.\n ...\n\nl.60 \\begin{figur}\n"
  ]
  const log = errors.map((error) => `${packages}${warnings}${error}\nThe control sequence at the end\n`).join("")
  expect(excerptLatexLog(log, 16_000)).toBe(errors.join("\n\n"))
})

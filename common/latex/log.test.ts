import { expect, test } from "vitest"
import { excerptLatexLog } from "#common/latex/log.ts"

const noise = "(./章/一.tex [1]) Underfull \\hbox\n".repeat(50)

test.for([
  [
    "an error with its file",
    `${noise}./章/二.tex:3: Undefined control sequence.\nl.3 \\foo\n${noise}./a.tex:4: Later`,
    "二.tex:3"
  ],
  ["an error without a file", `${noise}! Emergency stop.\n${noise}! Later`, "! Emergency"],
  ["no error", `${noise}The memory is exhausted`, "The memory is exhausted"],
  ["a short log", "! Emergency stop.", "! Emergency stop."]
] as const)("%s stays in the excerpt of a log", ([, log, kept]) => {
  const excerpt = excerptLatexLog(log, 100)
  expect(excerpt).toContain(kept)
  expect(excerpt).not.toContain("Later")
  expect(excerpt.length).toBe(Math.min(log.length, 100))
})

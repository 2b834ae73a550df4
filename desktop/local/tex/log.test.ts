import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import { readLog, texErrors } from "#desktop/local/tex/log.ts"
import { projectPath } from "#desktop/local/tex/paths.ts"
import { scratchFolder } from "#test/scratch.ts"

test.each([
  [
    "a package's message over several lines",
    './我的 论文.tex:3: Package fontspec Error: The font "宋体" cannot be\n(fontspec)                found.\n\nFor help',
    [{ file: "./我的 论文.tex", line: 3, message: 'Package fontspec Error: The font "宋体" cannot be found.' }]
  ],
  [
    "an unknown command inside a macro, once",
    "./a.tex:7: Undefined control sequence.\n\\mine ->\\foo \n  x\nl.7 \\mine\n".repeat(2),
    [{ file: "./a.tex", line: 7, message: "Undefined control sequence \\foo" }]
  ],
  [
    "a document without its end",
    "! Emergency stop.\r\n<*> ./a.tex\r\n\r\n*** (job aborted, no legal \\end found)\r\n!  ==> Fatal error occurred",
    [{ message: "Emergency stop. job aborted, no legal \\end found" }]
  ],
  [
    "an open brace, whose stop says nothing new",
    "Runaway argument?\n! File ended while scanning use of \\textbf .\n<*> ./a.tex\n! Emergency stop.",
    [{ message: "File ended while scanning use of \\textbf ." }]
  ],
  ["the text of an overfull box", "Overfull \\hbox in paragraph\n[]\\OT1/cmr/m/n/10 at 10:30: see a.tex:3: so", []]
])("reads %s", (_, log, errors) => {
  expect(texErrors(log)).toEqual(errors)
})

test("reads the beginning and the end of a log that is too long", async () => {
  const folder = scratchFolder({ "main.log": `开头${"x".repeat(5_000_000)}结尾` })
  const log = await readLog(join(folder, "main.log"))
  expect([log.slice(0, 2), log.slice(-2), log.length < 2_200_000]).toEqual(["开头", "结尾", true])
})

test("reads the quotes of a document in GBK beside the names of files", async () => {
  const [location, message] = ["./章节/一.tex:3: ", "LaTeX Error: Environment 定理 undefined."]
  const bytes = Buffer.concat([Buffer.from(`(${location}\n! `), encodeGb18030(message)])
  const path = join(scratchFolder(), "main.log")
  writeFileSync(path, bytes)
  expect(await readLog(path, "gb18030")).toBe(`(${location}\n! ${message}`)
})

test.each([
  ["/job/./章节/方法.tex", "/job", ".", "章节/方法.tex"],
  ["../common.tex", "/job", "paper", "common.tex"],
  ["../other.tex", "/job", ".", undefined],
  ["/jobs/a.tex", "/job", ".", undefined],
  ["c:/Users/李/files/./a.tex", "C:\\Users\\李\\files", ".", "a.tex"]
])("%s in a log of a compile at %s in %s is the project's file %s", (name, root, directory, path) => {
  expect(projectPath(name, { root, directory })).toBe(path)
})

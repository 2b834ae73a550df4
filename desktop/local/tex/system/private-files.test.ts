import { join } from "node:path"
import { expect, test } from "vitest"
import { createReportReader, fullPath, isNamedIn, isPrivate } from "#desktop/local/tex/system/private-files.ts"
import { scratchFolder } from "#test/scratch.ts"
import { createLink } from "#test/skip.ts"

test("the files that a program has read are found in its reports, however the output is divided", () => {
  const output = [
    "kdebug:fopen(./论文.tex, r) => 0x55d\n",
    "kdebug:fopen(a.log, wb) => 0x55e\n",
    "kdebug:fopen(/gone, rb) => 0x0\n",
    "kdebug:fclose(0x55d) => 0\n",
    "warning\n",
    // XeTeX's driver prints page numbers in front of its reports, and a document can print anything there.
    "[1kdebug:fopen(kdebug:fopen(/a, r) => 0x1/b, rb) => 0x55f\n",
    `${"x".repeat(200_000)}kdebug:fopen(/c, rb) => 0x560\n`
  ].join("")
  const read: (readonly string[])[] = []
  const readText = createReportReader((paths) => read.push(paths))
  const rest = (output.match(/.{1,7}/gs) ?? []).map(readText).join("")
  expect(read.map((paths) => paths.at(-1))).toEqual(["./论文.tex", "/a, r) => 0x1/b", "/c"])
  expect(rest.replace(/x+/, "x")).toBe("warning\n[1x")
})

test("a link in the project doesn't make the file that it leads to the project's", () => {
  const folder = scratchFolder({ "密.txt": "heron", "论文/a.tex": "" })
  createLink("../密.txt", join(folder, "论文/图.txt"))
  expect(isPrivate(join(folder, "论文/图.txt"), [join(folder, "论文")])).toBe(true)
})

test.each([
  ["tex/latex/mine.sty", true],
  ["tex/latex/../../../secret.tex", false],
  ["../texmf2/mine.sty", false]
])("a link at ~/texmf/%s is a package of the user: %s", (path, expected) => {
  expect(isNamedIn(fullPath("/home/zhang/texmf", path), ["/home/zhang/texmf"])).toBe(expected)
})

test.each([
  ["a text", "heron", true],
  ["a database of Access", "\0\x01\0\0Standard Jet DB\0", true],
  ["a PostScript file", "%!PS-Adobe-3.0\n", true],
  ["a TrueType font", "\0\x01\0\0\0\x12\x01\0\0\x04", false],
  ["an OpenType font", "OTTO\0\x0b\0\x08", false],
  ["a Type 1 font", "%!PS-AdobeFont-1.0: Own", false]
])("%s outside the project is private: %s", (_, content, expected) => {
  const folder = scratchFolder({ "fonts/a": content })
  const file = join(folder, "fonts/a")
  expect([isPrivate(file, ["/usr"]), isPrivate(file, [folder])]).toEqual([expected, false])
})

/*
 * Tests how `linesOf` turns the pages of a document into text that is read by line. The first line
 * carries warnings and a table of contents, and the tests of content skip the first two lines. The
 * pages are made by hand, so no real document is needed.
 */
import { expect, test } from "vitest"
import { linesOf } from "#server/project/document/lines.ts"

test("a long paragraph is split between sentences, and nothing is lost", () => {
  // The sentence has 11 characters, so the paragraph has 3300 and needs at least four lines.
  const text = `${"绿地能降低城市的温度。".repeat(300)}\n样地\t27.5`
  const lines = linesOf("稿.docx", { pages: [{ text }], scanned: [] })
    .split("\n")
    .slice(2)
  // 1001 characters are exactly 91 sentences.
  expect(lines.slice(0, -2).every((line) => line.length <= 1001 && line.endsWith("。"))).toBe(true)
  expect(lines.slice(0, -2).join("")).toBe(text.split("\n")[0])
  expect(lines.slice(-2)).toEqual(["样地\t27.5", ""])
})

test("the first line names the pages of a PDF that are scans, and those whose fonts don't tell their text", () => {
  const pages = ["封面", "", "", "正文", ""].map((text) => ({ text }))
  // Page 3 is in both lists, but is named only as unreadable.
  const [first] = linesOf("县志.pdf", { pages, scanned: [2, 3, 5], unreadable: [3] }).split("\n")
  expect(first).toContain("No text, but pictures or a scan: pages 2, 5.")
  expect(first).toContain("The text can't be read, because its fonts don't tell the characters: page 3.")
})

test("the first line names the pages of a PDF whose numbers have to be checked", () => {
  const pages = ["一百", "10^5", "13/2"].map((text) => ({ text }))
  // Neighbouring pages are joined into a range, unlike 2 and 5 above.
  const [first] = linesOf("文献.pdf", { pages, scanned: [], inferred: [2, 3] }).split("\n")
  expect(first).toContain("so check a number on the printed page before you quote it: pages 2-3.")
})

test("the first line names the pages of a PDF on which signs are missing", () => {
  const pages = ["p < .05", "p � .05", "M � .88"].map((text) => ({ text }))
  const [first] = linesOf("文献.pdf", { pages, scanned: [] }).split("\n")
  expect(first).toContain('Signs are missing, such as a minus or "<", where � stands: pages 2-3.')
})

test("a long row of a table is split, but its cells keep their columns and its numbers are whole", () => {
  const [, , ...lines] = linesOf("表.docx", {
    pages: [{ text: `甲\t${"27.5℃，".repeat(300)}\t3.2` }],
    scanned: []
  }).split("\n")
  // The leading tab stands for the empty first column, so a continued cell stays in the second.
  expect(lines.slice(1, -1).every((line) => line.startsWith("\t27.5℃"))).toBe(true)
  expect(lines.at(-2)).toMatch(/^\t27\.5℃.*\t3\.2$/)
})

test("the first line of a large workbook says how much of it is there, and advises a program", () => {
  // `range` is the part that is there, two rows of 90000.
  const pages = [{ title: "数据", range: "A1:B2", wholeRange: "A1:B90000", text: "A1\t编号\t值\nA2\t1\t2" }]
  const [first] = linesOf("数据.xlsx", { pages, scanned: [] }).split("\n")
  expect(first).toMatch(/only its first rows are here: run a program.*A1:B2 of A1:B90000/)
})

test("the first line of a workbook tells where each sheet begins, and how large it is", () => {
  const pages = [
    { title: "数据", range: "A1:B2", text: 'A1\t姓名\t备注\nA2\t王\t"两\n行"' },
    { title: "空表", text: "" },
    { title: "说明", range: "C7:C7", text: "C7\t丙" }
  ]
  const lines = linesOf("问卷.xlsx", { pages, scanned: [] }).split("\n")
  expect(lines[0]).toContain("Sheets: 数据 (line 3, A1:B2), 空表 (line 8, empty), 说明 (line 11, C7:C7).")
  expect([lines[2], lines[7], lines[10]]).toEqual(["[Sheet 1: 数据]", "[Sheet 2: 空表]", "[Sheet 3: 说明]"])
})

import { expect, test } from "vitest"
import { linesOf } from "#server/project/document/lines.ts"

test("a long paragraph is split between sentences, and nothing is lost", () => {
  const text = `${"绿地能降低城市的温度。".repeat(300)}\n样地\t27.5`
  const lines = linesOf("稿.docx", { pages: [{ text }], scanned: [] })
    .split("\n")
    .slice(2)
  expect(lines.slice(0, -2).every((line) => line.length <= 1001 && line.endsWith("。"))).toBe(true)
  expect(lines.slice(0, -2).join("")).toBe(text.split("\n")[0])
  expect(lines.slice(-2)).toEqual(["样地\t27.5", ""])
})

test("the first line names the pages of a PDF that are scans", () => {
  const pages = ["封面", "", "", "正文", ""].map((text) => ({ text }))
  const [first] = linesOf("县志.pdf", { pages, scanned: [2, 3, 5] }).split("\n")
  expect(first).toContain("No text, but pictures or a scan: pages 2-3, 5.")
})

test("the first line of a workbook tells where each sheet begins, and how large it is", () => {
  const sheets = { 数据: '姓名\t备注\n王\t"两\n行"', 汇总: "甲\n乙", 说明: "丙" }
  const pages = Object.entries(sheets).map(([title, text]) => ({ title, text }))
  const lines = linesOf("问卷.xlsx", { pages, scanned: [] }).split("\n")
  expect(lines[0]).toContain(
    "Sheets: 数据 (line 3, rows: 2, columns: 2), 汇总 (line 8, rows: 2, columns: 1), 说明 (line 12, rows: 1, columns: 1)."
  )
  expect([lines[2], lines[7], lines[11]]).toEqual(["[Sheet 1: 数据]", "[Sheet 2: 汇总]", "[Sheet 3: 说明]"])
})

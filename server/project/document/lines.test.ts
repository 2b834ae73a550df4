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

test("the first line of a workbook tells where each sheet begins", () => {
  const pages = ["数据", "汇总", "说明"].map((title, index) => ({ title, text: "行\n".repeat(index + 1).trim() }))
  const lines = linesOf("问卷.xlsx", { pages, scanned: [] }).split("\n")
  expect(lines[0]).toContain("Sheets: 数据 (line 3), 汇总 (line 6), 说明 (line 10).")
  expect([lines[2], lines[5], lines[9]]).toEqual(["[Sheet 1: 数据]", "[Sheet 2: 汇总]", "[Sheet 3: 说明]"])
})

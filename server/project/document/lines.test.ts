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

/*
 * Checks the helpers behind previews: the kind and media type that follow from a file name,
 * decoding under the size limit, indented JSON and the column widths of a sheet.
 */
import { expect, test } from "vitest"
import { MAX_SHOWN_BYTES } from "#common/limits.ts"
import { artifactBytes, artifactJSON } from "#renderer/content/artifact/artifact-content.ts"
import { artifactKind, artifactMime } from "#renderer/content/artifact/kind.ts"
import { columnWidths } from "#renderer/content/artifact/sheet/sheet.ts"

// Upper case, Windows separators and Chinese names must not matter, and the dot in the folder
// `v1.2` is not an extension. Plain objects inherit `constructor`, so a lookup must not find it.
test.for([
  ["out/Report.MD", "markdown"],
  ["C:\\work\\out\\数据.JSONL", "json"],
  ["a.csv", "spreadsheet"],
  ["a.odt", "document"],
  ["论文/方法.tex", "code"],
  ["v1.2/Makefile", "code"],
  [".env", "text"],
  ["a.tar.gz", undefined],
  ["constructor", undefined]
] as const)("%s has the kind %s", ([path, kind]) => {
  expect(artifactKind(path)).toBe(kind)
})

test("a media type is taken from the table, the fallback or the extension", () => {
  // The table wins over a fallback, and an empty fallback counts as none.
  const types = [artifactMime("a.MOV", "x/y"), artifactMime("a.bin", "x/y"), artifactMime("a.PNG", "")]
  expect(types).toEqual(["video/quicktime", "x/y", "image/png"])
})

test("a file's content is decoded unless it is too large", () => {
  expect([...artifactBytes({ type: "binary", content: "/wA=", encoding: "base64" })]).toEqual([255, 0])
  expect(() => artifactBytes({ type: "binary", content: "x" })).toThrow("encoding")
  // This character takes three bytes in UTF-8, so half the limit in characters is 1.5 times the
  // limit in bytes.
  expect(() => artifactBytes({ type: "text", content: "文".repeat(MAX_SHOWN_BYTES / 2) })).toThrow("size")
  // As base64 this length stands for 1.125 times the limit. The characters aren't valid base64, so
  // the size error must come before any decoding.
  const undecodable = "!".repeat(MAX_SHOWN_BYTES * 1.5)
  expect(() => artifactBytes({ type: "binary", content: undecodable, encoding: "base64" })).toThrow("size")
})

test("JSON, JSON Lines and JSON with comments are indented, and anything else is rejected", async () => {
  // Blank lines are dropped, and one empty line separates the values.
  expect(await artifactJSON("[1]\r\n\r\n \n2\n", "a.ndjson")).toBe("[\n  1\n]\n\n2")
  expect(await artifactJSON("[1, /* 注 */]", "a.JSONC")).toBe("[\n  1\n]")
  await expect(artifactJSON("[1", "a.jsonc")).rejects.toThrow("json")
  // One broken line rejects the whole file.
  await expect(artifactJSON("1\n{", "a.jsonl")).rejects.toThrow(SyntaxError)
  await expect(artifactJSON("[1,]", "a.json")).rejects.toThrow(SyntaxError)
})

test("a table's title spans all columns, and widens the first one only if they are too narrow", () => {
  const widthsOf = (...rows: string[][]) => columnWidths({ name: "", rows, cut: false })
  const title = ["六个样地的水位与底栖动物密度"]
  const heads = ["日期", "样地", "水位", "密度"]
  expect(widthsOf(title, heads)).toEqual(widthsOf(heads))
  // The title needs 16. Four heads of 5 give 20, which is enough, but two give 10, so the first
  // column grows by 6 to 11.
  expect(widthsOf(title, heads.slice(2))).toEqual([11, 5])
  expect(widthsOf(title)).toEqual([16])
  const merged = [
    ["样地", "二〇二三年各月的平均水位", ""],
    ["甲", "1", "2"]
  ]
  // Keys are row and column. The heading spans two columns, the cell it covers has 0, and its long
  // text widens neither.
  const spans = new Map([
    ["0:1", 2],
    ["0:2", 0]
  ])
  expect(columnWidths({ name: "", rows: merged, cut: false, spans })).toEqual([5, 5, 5])
})

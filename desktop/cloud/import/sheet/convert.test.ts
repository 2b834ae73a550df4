/*
 * Checks the conversion of spreadsheets from file bytes to the stored workbook, mostly through
 * `fileToWorkbook` and `spreadsheetBody`. CSV text is given as raw bytes in several encodings,
 * .xlsx files are zipped by hand from small XML parts, and the .xls file is written by a library.
 * The later tests call `shiftFormula` directly and check that files which are too large or damaged
 * are refused with the right message.
 */
import { write } from "@e965/xlsx"
import { expect, test } from "vitest"
import { MEGABYTE } from "#desktop/cloud/import/limits.ts"
import { fileToWorkbook, spreadsheetBody } from "#desktop/cloud/import/sheet/convert.ts"
import { shiftFormula } from "#desktop/cloud/import/sheet/xlsx/address.ts"
import { withFalseSize, zipOf } from "#test/zip.ts"

test.for<[string, string | Buffer, unknown[][]]>([
  ["GB18030", Buffer.from("d0d5c3fb2cd6b5", "hex"), [["姓名", "值"]]],
  ["GB18030 far below", Buffer.from(`${"61".repeat(70_000)}0abde1b9b9`, "hex"), [["a".repeat(70_000)], ["结构"]]],
  ["Big5", Buffer.from("bb79aababdd52cadc8", "hex"), [["語的調", "值"]]],
  ["accents of Windows", Buffer.from("Müller,Größe", "latin1"), [["Müller", "Größe"]]],
  ["a broken letter", Buffer.from("4772c3b6c39f652ce96c", "hex"), [["Größe", "\uFFFDl"]]],
  ["UTF-16", Buffer.from("\uFEFF图\t片", "utf16le"), [["图", "片"]]],
  ["a mark and CR LF", "\uFEFFa,b\r\nc\r\n", [["a", "b"], ["c"]]],
  ["more semicolons outside quotes", '"a,,,";b;c,d', [["a,,,", "b", "c,d"]]],
  ["quotes and line breaks", '"说""好""\n了",b', [['说"好"\n了', "b"]]],
  ["numbers", " 1.5,-2,007,1.50,-0,110101199003077777", [[1.5, -2, "007", "1.50", "-0", "110101199003077777"]]]
])("reads a CSV file with %s", async ([, content, rows]) => {
  // The upper-case extension also shows that the format is recognised regardless of letter case.
  const { workbook } = await fileToWorkbook("表.CSV", Buffer.from(content))
  // Rows and cells are objects keyed by index, so `Object.values` returns them in ascending order.
  // Empty fields have no cell and would not show up as gaps.
  const cells = Object.values(workbook.sheets["sheet1"]?.cellData ?? {})
  expect(cells.map((row) => Object.values(row).map(({ v }) => v))).toEqual(rows)
})

test("an .xlsx file keeps its values, formulas, styles and layout", async () => {
  // One word serves as id, end of the type and file name, so `r:id="worksheet"` in the workbook
  // leads to `xl/worksheet.xml`.
  const related = ["worksheet", "styles", "sharedStrings"].map(
    (type) => `<Relationship Id="${type}" Type="urn:a/${type}" Target="${type}.xml"/>`
  )
  // Most rows and cells carry no reference, so their position follows from the one before: the row
  // after `r="2"` is row 3, and the cell after B2 is C2.
  const file = await zipOf({
    "xl/workbook.xml": `<x:workbook><x:sheets><x:sheet name="样地" r:id="worksheet"/></x:sheets></x:workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships>${related.join("")}</Relationships>`,
    "xl/sharedStrings.xml": `<sst><si><r><t>甲 &amp;</t></r><r><t> 乙</t></r><rPh><t>yi</t></rPh></si></sst>`,
    "xl/styles.xml": `<styleSheet><fonts><font><b/><i val="0"/><name val="宋体"/><color rgb="FFff0000"/></font></fonts>
      <fills><fill><patternFill patternType="solid"><fgColor theme="1"/></patternFill></fill></fills>
      <borders><border><left/><top style="thick"/></border></borders>
      <cellXfs><xf/><xf numFmtId="31"/><xf fontId="0" fillId="0" borderId="0"><alignment vertical="center"/></xf>
      <xf numFmtId="31"/></cellXfs></styleSheet>`,
    "xl/worksheet.xml": `<worksheet><cols><col min="26" max="16384" width="10.5"/></cols><sheetData>
      <row r="2" ht="30"><c r="B2" t="s" s="2"><v>0</v></c><c s="1"><v>45352</v></c><c s="3"/><c t="b"><v>0</v></c></row>
      <row><c><f t="shared" si="0">B3*$C$1</f><v>0</v></c></row>
      <row><c t="e"><f t="shared" si="0"/><v>#DIV/0!</v></c></row><row ht="9"><c/></row>
      </sheetData><mergeCells><mergeCell ref="AA9:Z8"/><mergeCell ref="A1"/></mergeCells></worksheet>`
  })
  const { content_json: workbook } = await spreadsheetBody("观测.xlsx", file)
  // Formats 1 and 3 are equal and share `st1`. In `st0`, italic is off because of `val="0"`, the
  // fill is missing because its colour is given only by theme, and "thick" is the 13th border.
  expect(workbook.styles).toEqual({
    st0: { bl: 1, ff: "宋体", cl: { rgb: "#FF0000" }, vt: 2, bd: { t: { s: 13 } } },
    st1: { n: { pattern: 'yyyy"年"m"月"d"日"' } }
  })
  // The shared formula moves one row down, from B3 to B4, while `$C$1` stays. The reversed range
  // AA9:Z8 is put in order, the merge of the single cell A1 is dropped, and a height of 30 points
  // becomes 40 pixels.
  expect(workbook.sheets["sheet1"]).toEqual({
    id: "sheet1",
    name: "样地",
    rowCount: 1000,
    columnCount: 26,
    cellData: {
      1: { 1: { v: "甲 & 乙", s: "st0" }, 2: { v: "2024年3月1日", s: "st1" }, 3: { s: "st1" }, 4: { v: false } },
      2: { 0: { v: 0, f: "=B3*$C$1" } },
      3: { 0: { v: "#DIV/0!", f: "=B4*$C$1" } }
    },
    mergeData: [{ startRow: 7, startColumn: 25, endRow: 8, endColumn: 26 }],
    columnData: { 25: { w: 74 } },
    rowData: { 1: { h: 40 } }
  })
})

test("an .xls file keeps its values, formulas and number formats", async () => {
  const cells = { A1: { t: "s", v: "比例" }, A2: { t: "n", v: 0.153, z: "0.0%" }, B2: { t: "n", v: 2, f: "1+1" } }
  const file = write(
    { SheetNames: ["样地"], Sheets: { 样地: { "!ref": "A1:B2", ...cells } } },
    { type: "buffer", bookType: "biff8" }
  )
  const { title, content_json: workbook } = await spreadsheetBody("观测.xls", file)
  const { name, cellData } = workbook.sheets["sheet1"]!
  expect([title, name]).toEqual(["观测", "样地"])
  expect(cellData).toMatchObject({ 0: { 0: { v: "比例" } }, 1: { 0: { v: 0.153 }, 1: { v: 2 } } })
  // The id is looked up because its number doesn't matter here. `toEqual` allows no further keys,
  // so the font family and size must have been removed.
  expect(workbook.styles?.[cellData[1]?.[0]?.s ?? ""]).toEqual({ n: { pattern: "0.0%" } })
})

// Parts after `$` stay, as do strings, sheet names and function names that look like cells, such
// as LOG10. Z1 crosses into two letters and becomes AA3.
test.for([
  ["SUM(Z1:$B$2)+A$1+$A1", "SUM(AA3:$B$2)+B$1+$A3"],
  [`LOG10(A1)&"A1"&'表 A1'!A1&Q1!A1&表A1`, `LOG10(B3)&"A1"&'表 A1'!B3&Q1!B3&表A1`],
  ["SUM(A:B,1:$2)*1E5", "SUM(B:C,3:$2)*1E5"]
] as const)("fills %s two down and one across", ([formula, moved]) => {
  expect(shiftFormula(formula, 2, 1)).toBe(moved)
})

// The first file exceeds the input limit of 8 MB. The second has only 320 KB, but 80,000 rows at
// some 34 bytes of JSON each exceed the output limit of 2 MB.
test.for<[string, () => Promise<Uint8Array>, string]>([
  ["long.csv", async () => Buffer.alloc(9 * MEGABYTE, "a"), "表格数据约 9.0 MB"],
  ["wide.csv", async () => Buffer.from("1,2\n".repeat(80_000)), "表格转换后约"],
  ["bomb.xlsx", async () => withFalseSize(await zipOf({ "a.png": new Uint8Array(65 * MEGABYTE) })), "解压后超过 64 MB"],
  ["text.xlsx", async () => Buffer.from("a,b"), "已损坏"],
  ["other.xlsx", () => zipOf({ "word/document.xml": "<a/>" }), "已损坏"]
])("refuses %s", async ([name, bytes, message]) => {
  // The bytes come from a function, so the large buffers are created only when their own case
  // runs.
  await expect(spreadsheetBody(name, await bytes())).rejects.toThrow(message)
})

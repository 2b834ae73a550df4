import { type CellObject, utils, type WBProps, type WorkSheet, write } from "@e965/xlsx"
import { expect, test } from "vitest"
import { sheetTexts } from "#common/document/sheets.ts"
import { filesOf, zipOf } from "#test/zip.ts"

const textIn = async (source: Uint8Array) => (await sheetTexts(source))[0]?.text
const fileOf = (sheet: WorkSheet, properties: WBProps = {}) =>
  write({ ...utils.book_new(sheet, "表"), Workbook: properties }, { type: "buffer", bookType: "xlsx" })
const textOf = async (cell: CellObject) => (await textIn(fileOf({ A1: cell, "!ref": "A1" })))?.replace("A1\t", "")

test.for<[number, string, string]>([
  [0.080299, "0%", "8.0299%"],
  [0.01745, "0.00", "0.01745"],
  [0.1 + 0.2, "General", "0.3"],
  [27.534, '0.0"℃"', "27.534℃"],
  [1234567.891, "#,##0", "1234567.891"],
  [123456789012, "General", "123456789012"],
  [27.534, '0.0"×10³"', "27.534×10³"],
  [8.0299, '0.0"%"', "8.0299%"],
  [7, "000", "007"],
  [7.5, "000", "7.5"],
  [2087654321, "0000-0000000", "0208-7654321"],
  // Formats that show thousands, a fraction, or a negative number in red or in parentheses.
  [1234567, "0.0,", "1234567"],
  [0.5, "# ?/?", "0.5"],
  [-5.128, "0.00;[Red]0.00", "-5.128"],
  [-5.128, "0.00_);(0.00)", "-5.128"],
  [-0.05128, "0.0%;(0.0%)", "-5.128%"],
  [1, '"是";;"否"', "是"],
  [1234.567, '"￥"#,##0.00', "￥1,234.57"],
  [-1234.567, '"￥"#,##0.00;[Red]"￥"#,##0.00', "-1234.567"],
  [1234.567, "#,##0.00 [$€-407]", "1,234.57 €"],
  [45000.5, "yyyy/m/d", "2023/3/15"],
  [45000.5, "m/d/yy h:mm", "2023/3/15 12:00"],
  [45000, "yyyy年m月d日", "2023年3月15日"],
  [45000, "[$-804]aaaa", "星期三"],
  [0.75, '上午/下午h"时"mm"分"', "下午6时00分"],
  [1.5, "[h]:mm", "36:00"],
  [-3, "yyyy/m/d", "-3"]
])("%s in the format %s is read as %s", async ([v, z, text]) => {
  expect(await textOf({ t: "n", v, z })).toBe(text)
})

test("a cell is read with its comments", async () => {
  const comments = [
    { a: "陈老师", t: "陈老师:\n哪一年？" },
    { a: "A&B", t: "2021" }
  ]
  expect(await textOf({ t: "n", v: 8, c: comments })).toBe("8{>>陈老师: 哪一年？<<}{>>A&B: 2021<<}")
  expect(await textOf({ t: "z", c: comments.slice(1) })).toBe("{>>A&B: 2021<<}")
})

test("each line begins with the address of its first cell, and wide rows have several", async () => {
  const sheet: WorkSheet = {}
  utils.sheet_add_aoa(sheet, [["均值"], [], ["甲", 3.2]], { origin: "C6" })
  utils.sheet_add_aoa(sheet, [["备注"], ["两\n行", 4.5]], { origin: "Y7" })
  sheet["!rows"] = []
  sheet["!rows"][7] = { hidden: true }
  expect(await textIn(fileOf(sheet))).toBe(
    'C6\t均值\nW7\t\t\t备注\nC8 (hidden)\t甲\t3.2\nW8 (hidden)\t\t\t"两\n行"\t4.5'
  )
})

test("raised and lowered characters are marked, also in a text that stands in the cell itself", async () => {
  const run = (text: string, align = "") =>
    `<r><rPr>${align && `<vertAlign val="${align}"/>`}<b/></rPr><t>${text}</t></r>`
  const text = `${run("p&lt;0.05, 10")}${run("-", "superscript")}${run("3", "superscript")}${run(" CO")}${run("2", "subscript")}`
  const files = await filesOf(fileOf({ A1: { t: "n", v: 1 }, "!ref": "A1" }))
  const sheet = files["xl/worksheets/sheet1.xml"]!.toString()
  files["xl/worksheets/sheet1.xml"] = Buffer.from(
    sheet.replace(/<c .*<\/c>/, `<c r="A1" t="inlineStr"><is>${text}</is></c>`)
  )
  expect(await textIn(await zipOf(files))).toBe("A1\tp<0.05, 10^{-3} CO_2")
})

test("hidden sheets and columns are named", async () => {
  const sheet = utils.aoa_to_sheet([[1, 2, 3, 4, 5, 6]])
  sheet["!cols"] = [{}, { hidden: true }, {}, { hidden: true }, { hidden: true }, {}, { hidden: true }]
  const file = fileOf(sheet, { Sheets: [{ Hidden: 1 }] })
  expect(await sheetTexts(file)).toMatchObject([{ hidden: "hidden, hidden columns: B, D:E" }])
})

test("a crossed-out cell is marked, and so are crossed-out parts of a text", async () => {
  const files = await filesOf(fileOf({ A1: { t: "n", v: 1 }, "!ref": "A1" }))
  files["xl/styles.xml"] = Buffer.from(
    `<styleSheet><fonts><font/><font><strike/></font><font><strike val="0"/></font></fonts><fills><fill><patternFill patternType="solid"/></fill></fills><cellXfs><xf fontId="0" fillId="0"/><xf fontId="1"/><xf fontId="2" fillId="0"/></cellXfs></styleSheet>`
  )
  const run = (text: string, format?: string) =>
    `<r>${format === undefined ? "" : `<rPr>${format}</rPr>`}<t>${text}</t></r>`
  const cells = [
    ...[0, 1, 2].map((style) => `<c r="${"ABC"[style]}1" s="${style}"><v>12</v></c>`),
    `<c r="D1" s="0" t="inlineStr"><is>${run("n = ")}${run("1", "<strike/>")}${run("2", "<b/><strike/>")}${run(" 15", "")}</is></c>`,
    `<c r="E1" s="1" t="inlineStr"><is>${run("旧")}${run("新", "<b/>")}</is></c>`
  ]
  const sheet = files["xl/worksheets/sheet1.xml"]!.toString()
  files["xl/worksheets/sheet1.xml"] = Buffer.from(sheet.replace(/<c .*<\/c>/, cells.join("")))
  expect(await textIn(await zipOf(files))).toBe("A1\t12\t~~12~~\t12\tn = ~~12~~ 15\t~~旧~~新")
})

test("a damaged file can name cells that no sheet has", async () => {
  const row = (index: number) =>
    `<Row ss:Index="${index}"><Cell ss:Index="${index}"><Data ss:Type="Number">${index}</Data></Cell></Row>`
  const workbook = `<?xml version="1.0"?><Workbook><Worksheet ss:Name="a"><Table>${row(2)}${row(4e9)}</Table></Worksheet></Workbook>`
  expect(await textIn(Buffer.from(workbook))).toBe("B2\t2")
})

test("the dates of old Macs count from 1904 on", async () => {
  const cells = { A1: { t: "n", v: 43538, z: "yyyy/m/d" }, B1: { t: "n", v: 1.5, z: "[h]:mm" }, "!ref": "A1:B1" }
  expect(await textIn(fileOf(cells, { WBProps: { date1904: true } }))).toBe("A1\t2023/3/15\t36:00")
})

test("a date whose format is known to Chinese versions of Excel alone, and a formula that Excel has to calculate", async () => {
  const sheet = { A1: { t: "n", v: 45000, z: "m/d/yy" }, B1: { t: "n", v: 0, f: "SUM(C1:C9)" }, "!ref": "A1:B1" }
  const files = await filesOf(fileOf(sheet))
  const replaceIn = (name: string, text: string, replacement: string) =>
    (files[name] = Buffer.from(files[name]!.toString().replaceAll(text, replacement)))
  replaceIn("xl/styles.xml", 'numFmtId="14"', 'numFmtId="31"')
  replaceIn("xl/workbook.xml", "</sheets>", '</sheets><calcPr fullCalcOnLoad="1"/>')
  expect(await textIn(await zipOf(files))).toBe("A1\t2023/3/15\t=SUM(C1:C9)")
})

import { type CellObject, utils, write } from "@e965/xlsx"
import { expect, test } from "vitest"
import { sheetTexts } from "#common/document/sheets.ts"

function textOf(cell: CellObject) {
  const sheet = { A1: cell, "!ref": "A1" }
  return sheetTexts(write(utils.book_new(sheet, "表"), { type: "buffer", bookType: "xlsx" }))[0]?.text
}

test.for<[number, string, string]>([
  [0.080299, "0%", "8.0299%"],
  [0.01745, "0.00", "0.01745"],
  [0.1 + 0.2, "General", "0.3"],
  [27.534, '0.0"℃"', "27.534℃"],
  [1234567.891, "#,##0", "1234567.891"],
  [123456789012, "General", "123456789012"],
  [7, "000", "007"],
  // Formats that show thousands, a fraction, or a negative number in red or in parentheses.
  [1234567, "0.0,", "1234567"],
  [0.5, "# ?/?", "0.5"],
  [-5.128, "0.00;[Red]0.00", "-5.128"],
  [-5.128, "0.00_);(0.00)", "-5.128"],
  [1, '"是";;"否"', "是"],
  [1234.567, '"￥"#,##0.00', "￥1,234.57"],
  [45000.5, "yyyy/m/d", "2023/3/15"]
])("%s in the format %s is read as %s", ([v, z, text]) => {
  expect(textOf({ t: "n", v, z })).toBe(text)
})

test("a cell is read with its comments", () => {
  const comments = [
    { a: "陈老师", t: "陈老师:\n哪一年？" },
    { a: "A&B", t: "2021" }
  ]
  expect(textOf({ t: "n", v: 8, c: comments })).toBe("8{>>陈老师: 哪一年？<<}{>>A&B: 2021<<}")
  expect(textOf({ t: "z", c: comments.slice(1) })).toBe("{>>A&B: 2021<<}")
})

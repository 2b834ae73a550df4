// A spreadsheet file as the request that creates its document, measured before and after the conversion.

import { MEGABYTE, sheetInputBytes, sheetJSONBytes } from "../limits.ts"
import { csvToWorkbook } from "./csv.ts"
import { sheetXMLBytes } from "./xlsx/parts.ts"
import { xlsxToWorkbook } from "./xlsx/workbook.ts"

const TOO_LARGE = "超过Lambrek单份表格能稳定写入的 2 MB；请拆分工作表或删减行后再导入，未上传"

export async function spreadsheetBody(name: string, bytes: Uint8Array) {
  const input = /\.csv$/i.test(name) ? bytes.length : await sheetXMLBytes(bytes)
  if (input > sheetInputBytes) throw new Error(`表格数据约 ${megabytes(input)} MB，转换后会${TOO_LARGE}`)
  const { title, workbook } = await fileToWorkbook(name, bytes)
  const body = { title, doc_type: "spreadsheet", content_json: workbook }
  const output = Buffer.byteLength(JSON.stringify(body))
  if (output > sheetJSONBytes) throw new Error(`表格转换后约 ${megabytes(output)} MB，${TOO_LARGE}`)
  return body
}

export async function fileToWorkbook(name: string, bytes: Uint8Array) {
  const title = name.replace(/\.[^.]*$/, "").trim() || "导入表格"
  if (/\.csv$/i.test(name)) return { title, workbook: csvToWorkbook(title, bytes) }
  if (/\.xlsx$/i.test(name)) return { title, workbook: await xlsxToWorkbook(title, bytes) }
  if (/\.xls$/i.test(name)) throw new Error("暂不支持 .xls 旧格式，请用 Excel 另存为 .xlsx 后再导入")
  throw new Error("仅支持 .csv 或 .xlsx 文件")
}

const megabytes = (bytes: number) => (bytes / MEGABYTE).toFixed(1)

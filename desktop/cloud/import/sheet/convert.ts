// Converts a spreadsheet file into the request that creates its document. The size is checked before and after.

import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { messageText } from "#common/native/message-text.ts"
import { isOleContainer, isText } from "#common/old-office/signature.ts"
import { convertToXlsx } from "#common/old-office/workbook.ts"
import { MEGABYTE, sheetInputBytes, sheetJSONBytes } from "#desktop/cloud/import/limits.ts"
import { csvToWorkbook } from "#desktop/cloud/import/sheet/csv.ts"
import type { Workbook } from "#desktop/cloud/import/sheet/snapshot.ts"
import { sheetXMLBytes } from "#desktop/cloud/import/sheet/xlsx/parts.ts"
import { xlsxToWorkbook } from "#desktop/cloud/import/sheet/xlsx/workbook.ts"

/** The messages of the errors that `convertToXlsx` throws. */
const REASONS = new Map([
  ["password", messageText("cloud.sheetPassword")],
  ["legacy", messageText("cloud.sheetLegacy")]
])

interface SpreadsheetBody {
  title: string
  doc_type: "spreadsheet"
  content_json: Workbook
}

export async function spreadsheetBody(name: string, bytes: Uint8Array): Promise<SpreadsheetBody> {
  if (/\.xls$/i.test(name)) return withoutFonts(await spreadsheetBody(`${name}x`, await toXlsx(bytes)))
  const input = /\.csv$/i.test(name) ? bytes.length : await sheetXMLBytes(bytes)
  if (input > sheetInputBytes) throw new Error(messageText("cloud.sheetLarge", { size: megabytes(input) }))
  const { title, workbook } = await fileToWorkbook(name, bytes)
  const body: SpreadsheetBody = { title, doc_type: "spreadsheet", content_json: workbook }
  const output = Buffer.byteLength(JSON.stringify(body))
  if (output > sheetJSONBytes) throw new Error(messageText("cloud.sheetLargeConverted", { size: megabytes(output) }))
  return body
}

export async function fileToWorkbook(name: string, bytes: Uint8Array) {
  const title = name.replace(/\.[^.]*$/, "").trim() || "导入表格"
  if (/\.csv$/i.test(name)) return { title, workbook: csvToWorkbook(title, bytes) }
  if (/\.xlsx$/i.test(name)) return { title, workbook: await xlsxToWorkbook(title, bytes) }
  throw new Error(messageText("cloud.sheetFormat"))
}

/**
 * Converts an .xls file to .xlsx. Files with this extension may also contain HTML or plain text, or be .xlsx files
 * already.
 */
async function toXlsx(bytes: Uint8Array) {
  if (!isOleContainer(bytes) && !isText(bytes)) return bytes
  try {
    return await convertToXlsx(isText(bytes) ? decodeAnyEncoding(bytes) : bytes)
  } catch (error) {
    const message = error instanceof Error && REASONS.get(error.message)
    throw message ? new Error(message, { cause: error }) : error
  }
}

/** Removes the fonts of a converted .xls file: the conversion loses them, and sets the same default for every cell. */
function withoutFonts(body: SpreadsheetBody) {
  for (const style of Object.values(body.content_json.styles ?? {})) {
    delete style.ff
    delete style.fs
  }
  return body
}

const megabytes = (bytes: number) => (bytes / MEGABYTE).toFixed(1)

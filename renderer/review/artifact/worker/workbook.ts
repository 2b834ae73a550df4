import readXlsxFile from "read-excel-file/web-worker"
import { unpackOfficeFile } from "#renderer/review/artifact/office/package.ts"
import { toSheet } from "#renderer/review/artifact/sheet/sheet.ts"
import { serve } from "./serve.ts"

const MAX_XML_BYTES = 96 * 1024 * 1024
const MAX_CELLS = 20_000_000

serve(async (bytes: Uint8Array<ArrayBuffer>) => {
  let cells = 0
  for (const [name, part] of await unpackOfficeFile(bytes, MAX_XML_BYTES)) {
    if (name.includes("worksheets/")) cells += spannedCells(await part.text())
    if (cells > MAX_CELLS) throw new Error("size")
  }
  const sheets = await readXlsxFile(bytes.buffer)
  return sheets.map(({ sheet, data }) => toSheet(sheet, data, cellText))
})

/** The reader fills the whole rectangle, so one value in a far corner would take all memory. */
function spannedCells(xml: string) {
  let [rows, columns] = [0, 1]
  for (const [, letters = "", row, rest] of xml.matchAll(/\sr=["']([A-Z]*)(\d+)["']([^<>]*)>/g)) {
    rows = Math.max(rows, Number(row))
    const column = Array.from(letters).reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)
    if (!rest?.endsWith("/")) columns = Math.max(columns, column)
  }
  return rows * columns
}

function cellText(value: unknown) {
  // Spreadsheets show 15 digits, which hides that 0.1 + 0.2 is not 0.3.
  if (typeof value === "number") return String(Number(value.toPrecision(15)))
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE"
  if (!(value instanceof Date)) return typeof value === "string" ? value : ""
  if (Number.isNaN(value.getTime())) return ""
  const stamp = new Date(Math.round(value.getTime() / 1000) * 1000).toISOString().slice(0, 19).replace("T", " ")
  // A time of day is stored as a time on day zero.
  return stamp.startsWith("1899-12-3") ? stamp.slice(11) : stamp.replace(" 00:00:00", "")
}

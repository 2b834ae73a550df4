import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { type Sheet, sheetOf, workbookOf } from "#desktop/cloud/import/sheet/snapshot.ts"

const DELIMITERS = [",", "\t", ";"]

export function csvToWorkbook(name: string, bytes: Uint8Array) {
  const text = decodeAnyEncoding(bytes).replace(/^\uFEFF/, "")
  const rows = parseCsv(text, sniffDelimiter(text.split("\n", 1).join("")))
  const cellData: Sheet["cellData"] = {}
  let lastColumn = 0
  for (const [row, fields] of rows.entries())
    for (const [column, field] of fields.entries()) {
      if (field === "") continue
      ;(cellData[row] ??= {})[column] = { v: valueOf(field) }
      lastColumn = Math.max(lastColumn, column)
    }
  return workbookOf(name, [{ ...sheetOf(1, name, rows.length, lastColumn), cellData }])
}

/** Returns the most frequent delimiter outside quotes. If two are equally frequent, the first one wins. */
function sniffDelimiter(line: string) {
  const unquoted = line.replace(/"[^"]*("|$)/g, "")
  const count = (delimiter: string) => unquoted.split(delimiter).length
  return DELIMITERS.reduce((best, delimiter) => (count(delimiter) > count(best) ? delimiter : best))
}

function parseCsv(text: string, delimiter: string) {
  const rows: string[][] = []
  let row: string[] = []
  let field = ""
  let isQuoted = false
  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index)
    if (character === '"' && isQuoted && text[index + 1] === '"') field += text.charAt(++index)
    else if (character === '"') isQuoted = !isQuoted
    else if (isQuoted) field += character
    else if (character === delimiter || character === "\n") {
      row.push(field)
      field = ""
      if (character === delimiter) continue
      rows.push(row)
      row = []
    } else if (character !== "\r") field += character
  }
  if (field !== "" || row.length > 0) rows.push([...row, field])
  return rows
}

/**
 * Converts a field to a number only if that doesn't change how it is written, so that 007 and 18-digit identity numbers
 * stay as they are.
 */
function valueOf(field: string) {
  const text = field.trim()
  return /^-?\d+(\.\d+)?$/.test(text) && String(Number(text)) === text ? Number(text) : field
}

import { format } from "numfmt"
import readXlsxFile from "read-excel-file/web-worker"
import { textOf } from "#common/json.ts"
import { rewriteParts, unpackOfficeFile } from "#renderer/content/artifact/office/package.ts"
import type { NumberFormats } from "#renderer/content/artifact/sheet/number-formats.ts"
import {
  cellKey,
  columnName,
  MAX_COLUMNS,
  MAX_ROWS,
  type Sheet,
  toSheet
} from "#renderer/content/artifact/sheet/sheet.ts"
import { serveWorkerJob } from "#renderer/content/artifact/worker/serve.ts"

const MAX_XML_BYTES = 96 * 1024 * 1024
const MAX_CELLS = 20_000_000

serveWorkerJob(async ({ bytes, formats }: { bytes: Uint8Array<ArrayBuffer>; formats: NumberFormats | undefined }) => {
  const parts = await unpackOfficeFile(bytes, MAX_XML_BYTES)
  const file = await rewriteParts(bytes, parts, /worksheets\//, withAddresses)
  let cells = 0
  for (const [name, part] of parts) {
    if (name.includes("worksheets/")) cells += countAllocatedCells(await part.text())
    if (cells > MAX_CELLS) throw new Error("size")
  }
  const sheets: Sheet[] = []
  for (const { sheet: name, data } of await readXlsxFile(file)) {
    // A chart sheet has no cells, although the reader's types promise some.
    if (!Array.isArray(data)) continue
    const sheet = toSheet(name, data, cellText)
    const part = parts.get(formats?.parts.get(name) ?? "")
    if (formats && part) {
      const xml = await part.text()
      formatNumbers(sheet, data, xml, formats)
      showErrors(sheet, xml)
      showUncomputed(sheet, xml)
      sheet.spans = spansIn(xml)
    }
    sheets.push(sheet)
  }
  return sheets
})

/** Adds the cells' addresses, which some programs leave out for consecutive cells. The reader relies on them. */
function withAddresses(xml: string) {
  const first = /<(?:\w+:)?c[\s/>][^<>]*/.exec(xml)?.[0]
  if (!first || /\sr=/.test(first)) return xml
  let [row, column] = [0, 0]
  return xml.replace(/<(?:\w+:)?(row|c)(?=[\s/>])([^<>]*)/g, (tag, name, rest) => {
    if (name === "c") return `${tag.slice(0, tag.length - rest.length)} r="${columnName(column++)}${row}"${rest}`
    row = Number(/\sr=["'](\d+)/.exec(rest)?.[1] ?? row + 1)
    column = 0
    return tag
  })
}

/** Counts the cells of the rectangle that the reader allocates: one value in a far corner would take all memory. */
function countAllocatedCells(xml: string) {
  let [rows, columns] = [0, 1]
  for (const [, letters = "", row, rest] of xml.matchAll(/\sr=["']([A-Z]*)(\d+)["']([^<>]*)>/g)) {
    rows = Math.max(rows, Number(row))
    if (!rest?.endsWith("/")) columns = Math.max(columns, columnNumber(letters))
  }
  return rows * columns
}

function formatNumbers({ rows }: Sheet, values: unknown[][], xml: string, { patterns }: NumberFormats) {
  for (const [tag] of xml.matchAll(/<(?:\w+:)?c\s[^<>]*/g)) {
    const pattern = patterns[Number(/\ss=["'](\d+)/.exec(tag)?.[1] ?? 0)]
    if (!pattern) continue
    const { row, column } = placeOf(tag)
    const cells = rows[row]
    const value = values[row]?.[column]
    if (cells?.[column] === undefined || typeof value !== "number") continue
    // If the library doesn't know the pattern, the plain number stays.
    cells[column] = format(pattern, value, { throws: false, invalid: cells[column], nbsp: false }).trim()
  }
}

/** Matches an error cell, with the formula that may precede its value. */
const ERROR_CELL =
  /<(?:\w+:)?c\s[^<>]*\st=["']e["'][^<>]*>\s*(?:<(?:\w+:)?f\b[^<>]*>(?:[^<]*<\/[^<>]*>)?\s*)?<(?:\w+:)?v>([^<]*)/g

/** The reader drops #N/A and #DIV/0!, as if the cell were empty. */
function showErrors(sheet: Sheet, xml: string) {
  for (const [tag, error = ""] of xml.matchAll(ERROR_CELL)) setCell(sheet, tag, error)
}

const UNCOMPUTED_CELL =
  /<(?:\w+:)?c\s(?![^<>]*\st=["']str["'])[^<>]*>\s*<(?:\w+:)?f\b[^<>]*>([^<]+)<\/[^<>]*>\s*(?:<(?:\w+:)?v(?:\s*\/>|><\/[^<>]*>)\s*)?<\//g

/** Shows formulas without a stored value: scripts write such cells, and spreadsheet programs compute them later. */
function showUncomputed(sheet: Sheet, xml: string) {
  for (const [tag, formula = ""] of xml.matchAll(UNCOMPUTED_CELL)) setCell(sheet, tag, `=${unescapeXML(formula)}`)
}

/** Sets a cell's text. Adds missing rows, as the reader drops rows at the end in which it found no value. */
function setCell(sheet: Sheet, tag: string, text: string) {
  const { row, column } = placeOf(tag)
  if (row >= MAX_ROWS || column >= MAX_COLUMNS) return void (sheet.cut = true)
  while (sheet.rows.length <= row) sheet.rows.push([])
  sheet.rows[row]![column] = text
}

const ESCAPED: Record<string, string> = { lt: "<", gt: ">", quot: '"', apos: "'", amp: "&" }
const unescapeXML = (text: string) =>
  text.replace(/&(?:#(\d+|x[\da-fA-F]+)|(lt|gt|quot|apos|amp));/g, (_, code, name) =>
    code ? String.fromCodePoint(Number(`0${code}`)) : ESCAPED[name]!
  )

const MERGED_CELL = /<(?:\w+:)?mergeCell\s[^<>]*?ref=["']([A-Z]+)(\d+):([A-Z]+)\d+/g

function spansIn(xml: string) {
  const spans = new Map<string, number>()
  for (const [, first = "", row, last = ""] of xml.matchAll(MERGED_CELL)) {
    const start = columnNumber(first) - 1
    const end = Math.min(columnNumber(last), MAX_COLUMNS)
    if (end - start < 2) continue
    for (let column = start; column < end; column++)
      spans.set(cellKey(Number(row) - 1, column), column === start ? end - start : 0)
  }
  return spans
}

/** Returns the zero-based place of a cell from its tag. */
function placeOf(tag: string) {
  const [, letters = "", row] = /\sr=["']([A-Z]+)(\d+)/.exec(tag) ?? []
  return { row: Number(row) - 1, column: columnNumber(letters) - 1 }
}

/** Returns the number for a column's letters: A is 1, AA is 27. */
const columnNumber = (letters: string) =>
  Array.from(letters).reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)

function cellText(value: unknown) {
  // Spreadsheet programs show 15 digits, which hides that 0.1 + 0.2 is not 0.3.
  if (typeof value === "number") return String(Number(value.toPrecision(15)))
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE"
  if (!(value instanceof Date)) return textOf(value)
  if (Number.isNaN(value.getTime())) return ""
  const stamp = new Date(Math.round(value.getTime() / 1000) * 1000).toISOString().slice(0, 19).replace("T", " ")
  // Excel stores a time of day as a time on day zero.
  return stamp.startsWith("1899-12-3") ? stamp.slice(11) : stamp.replace(" 00:00:00", "")
}

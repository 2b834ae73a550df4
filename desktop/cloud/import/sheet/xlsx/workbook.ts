// Converts an .xlsx file into a snapshot.

import { format, isDateFormat } from "numfmt"
import { child, children, isTrue, type XmlElement } from "#common/document/xml.ts"
import { withoutAbsent } from "#common/json.ts"
import {
  type Cell,
  type Sheet,
  sheetOf,
  type Style,
  type Workbook,
  workbookOf
} from "#desktop/cloud/import/sheet/snapshot.ts"
import { parseCell, rangeToDims, shiftFormula } from "#desktop/cloud/import/sheet/xlsx/address.ts"
import { DAMAGED, openWorkbook } from "#desktop/cloud/import/sheet/xlsx/parts.ts"
import { readStyles } from "#desktop/cloud/import/sheet/xlsx/styles.ts"

interface SheetScope extends CellScope {
  styles: ReturnType<typeof createStyles>
  /** The targets of hyperlinks, by cell reference. */
  links: Map<string | undefined, string | undefined>
}

const PIXELS_PER_CHARACTER = 7
const PIXELS_PER_POINT = 4 / 3

interface CellScope {
  sharedStrings: readonly string[]
  /** Whether dates count from 1904, as in old versions of Excel for Mac. */
  isFrom1904: boolean
  /** Formulas that were filled into several cells. The file contains the text only in the first one. */
  sharedFormulas: Map<string | undefined, CellPosition & { text: string }>
}

interface CellPosition {
  row: number
  column: number
}

const DAYS_TO_1904 = 1462

export async function xlsxToWorkbook(name: string, bytes: Uint8Array): Promise<Workbook> {
  const { root: workbook, related, read, relationships } = await openWorkbook(bytes)
  const part = (wanted: string) => read(related.find(({ type }) => type === wanted)?.path)

  const styles = createStyles(part("styles"))
  const sharedStrings = children(part("sharedStrings"), "si").map(richText)
  const isFrom1904 = isTrue(child(workbook, "workbookPr")?.attributes["date1904"])
  const sheets: Sheet[] = []
  for (const { attributes } of children(child(workbook, "sheets"), "sheet")) {
    const relationship = related.find(({ id }) => id === attributes["id"])
    // Chart sheets have no cells.
    if (relationship && relationship.type !== "worksheet") continue
    const worksheet = read(relationship?.path)
    if (!relationship || !worksheet) throw new Error(DAMAGED)
    const targets = new Map(relationships(relationship.path).map(({ id, target }) => [id, target]))
    const links = new Map(
      children(child(worksheet, "hyperlinks"), "hyperlink").map(({ attributes: { ref, id } }) => [ref, targets.get(id)])
    )
    const scope = { styles, sharedStrings, isFrom1904, links, sharedFormulas: new Map() }
    sheets.push(readSheet(worksheet, sheets.length + 1, attributes["name"] ?? "", scope))
  }
  if (sheets.length === 0) sheets.push({ ...sheetOf(1, "", 0, 0), cellData: {} })
  return { ...workbookOf(name, sheets), styles: styles.used }
}

function readSheet(worksheet: XmlElement, position: number, name: string, scope: SheetScope): Sheet {
  const cellData: Sheet["cellData"] = {}
  const rowData: Sheet["rowData"] = {}
  let [row, lastRow, lastColumn] = [-1, 0, 0]
  for (const line of children(child(worksheet, "sheetData"), "row")) {
    // The positions of rows and cells are optional. Without one, they follow the previous row or cell.
    const number = Number(line.attributes["r"])
    row = number ? number - 1 : row + 1
    let column = -1
    for (const element of children(line, "c")) {
      const { r: reference, s: format } = element.attributes
      column = parseCell(reference)?.column ?? column + 1
      const { id, style } = scope.styles.use(Number(format)) ?? {}
      const link = scope.links.get(reference)
      const content = readCell(element, { row, column }, style?.n?.pattern, scope)
      const cell = { ...(link && { v: link }), ...content, ...(id && { s: id }) }
      if (Object.keys(cell).length === 0) continue
      ;(cellData[row] ??= {})[column] = cell
      lastRow = Math.max(lastRow, row)
      lastColumn = Math.max(lastColumn, column)
    }
    const height = Number(line.attributes["ht"])
    if (height > 0 && cellData[row]) rowData[row] = { h: Math.round(height * PIXELS_PER_POINT) }
  }

  const sheet = sheetOf(position, name, lastRow, lastColumn)
  const merges = children(child(worksheet, "mergeCells"), "mergeCell")
  const mergeData = merges.flatMap(({ attributes: { ref = "" } }) => rangeToDims(ref) ?? [])
  const columnData = columnWidths(worksheet, sheet.columnCount)
  return {
    ...sheet,
    cellData,
    ...(mergeData.length > 0 && { mergeData }),
    ...(Object.keys(columnData).length > 0 && { columnData }),
    ...(Object.keys(rowData).length > 0 && { rowData })
  }
}

/** Ignores widths beyond the sheet's last column: files often set the last width for all 16,384 columns. */
function columnWidths(worksheet: XmlElement, columnCount: number) {
  const widths: Record<number, { w: number }> = {}
  for (const { attributes } of children(child(worksheet, "cols"), "col")) {
    const w = Math.round(Number(attributes["width"]) * PIXELS_PER_CHARACTER)
    const end = Number(attributes["max"])
    if (!(w > 0)) continue
    for (let column = Math.max(0, Number(attributes["min"]) - 1); column < Math.min(end, columnCount); column++)
      widths[column] = { w }
  }
  return widths
}

/** Numbers the styles in the order of their first use. Formats that look the same share an id. */
function createStyles(styleSheet: XmlElement | undefined) {
  const formats = readStyles(styleSheet).map((style) => style && { style, key: JSON.stringify(style) })
  const ids = new Map<string, string>()
  const used: Record<string, Style> = {}

  function use(index: number) {
    // Format 0 is the default of all unformatted cells.
    const format = index > 0 ? formats[index] : undefined
    if (!format) return undefined
    const id = ids.get(format.key) ?? `st${ids.size}`
    ids.set(format.key, id)
    used[id] = format.style
    return { id, style: format.style }
  }

  return { use, used }
}

function readCell(cell: XmlElement, position: CellPosition, pattern: string | undefined, scope: CellScope): Cell {
  const formula = formulaOf(child(cell, "f"), position, scope)
  let value = storedValue(cell, scope)
  if (typeof value === "number" && pattern && isDateFormat(pattern)) {
    // Values below 1 are times of day, and formats with "[h]" are durations. Neither has a date to correct.
    const days = scope.isFrom1904 && value >= 1 && !/\[(h+|m+|s+)\]/i.test(pattern) ? value + DAYS_TO_1904 : value
    value = formula ? days : format(pattern, days, { throws: false, nbsp: false })
  }
  return withoutAbsent({ v: value === "" ? undefined : value, f: formula && `=${formula}` })
}

/** Joins the runs of a rich text, without its phonetic guides. */
const richText = (text: XmlElement | undefined) =>
  decodeEscapes([text, ...children(text, "r")].map((run) => child(run, "t")?.text ?? "").join(""))

function formulaOf(formula: XmlElement | undefined, position: CellPosition, { sharedFormulas }: CellScope) {
  if (formula?.attributes["t"] !== "shared") return formula?.text || undefined
  const index = formula.attributes["si"]
  if (formula.text) sharedFormulas.set(index, { ...position, text: formula.text })
  const first = sharedFormulas.get(index)
  return first && shiftFormula(first.text, position.row - first.row, position.column - first.column)
}

function storedValue(cell: XmlElement, { sharedStrings }: CellScope) {
  const type = cell.attributes["t"] ?? "n"
  if (type === "inlineStr") return richText(child(cell, "is"))
  const text = child(cell, "v")?.text
  if (!text) return undefined
  if (type === "s") return sharedStrings[Number(text)]
  if (type === "b") return text === "1" || text === "true"
  return type === "n" && Number.isFinite(Number(text)) ? Number(text) : decodeEscapes(text)
}

/** Decodes the form "_x000D_", in which a file writes characters that XML can't contain. */
const decodeEscapes = (text: string) =>
  text.replace(/_x([\da-f]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

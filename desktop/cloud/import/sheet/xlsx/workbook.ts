// Reads an .xlsx file into a snapshot.

import { type Sheet, sheetOf, type Style, type Workbook, workbookOf } from "#desktop/cloud/import/sheet/snapshot.ts"
import { cellAt, rangeToDims } from "#desktop/cloud/import/sheet/xlsx/address.ts"
import { type CellScope, readCell, richText } from "#desktop/cloud/import/sheet/xlsx/cell.ts"
import { DAMAGED, openParts } from "#desktop/cloud/import/sheet/xlsx/parts.ts"
import { readStyles } from "#desktop/cloud/import/sheet/xlsx/styles.ts"
import { child, children, isTrue, type XmlElement } from "#desktop/cloud/import/sheet/xlsx/xml.ts"

interface SheetScope extends CellScope {
  styles: ReturnType<typeof createStyles>
  /** By cell reference. */
  links: Map<string | undefined, string | undefined>
}

const PIXELS_PER_CHARACTER = 7
const PIXELS_PER_POINT = 4 / 3

export async function xlsxToWorkbook(name: string, bytes: Uint8Array): Promise<Workbook> {
  const { read, relationships } = await openParts(bytes)
  const path = relationships("").find(({ type }) => type === "officeDocument")?.path ?? "xl/workbook.xml"
  const workbook = read(path)
  if (workbook?.name !== "workbook") throw new Error(DAMAGED)
  const related = relationships(path)
  const part = (wanted: string) => read(related.find(({ type }) => type === wanted)?.path)

  const styles = createStyles(part("styles"))
  const sharedStrings = children(part("sharedStrings"), "si").map(richText)
  const isFrom1904 = isTrue(child(workbook, "workbookPr")?.attributes["date1904"])
  const sheets: Sheet[] = []
  for (const { attributes } of children(child(workbook, "sheets"), "sheet")) {
    const relationship = related.find(({ id }) => id === attributes["id"])
    // A sheet that is only a chart has no cells.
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
    // Rows and cells need not say where they are: then they follow the one before.
    row = (Number(line.attributes["r"]) || row + 2) - 1
    let column = -1
    for (const element of children(line, "c")) {
      const { r: reference, s: format } = element.attributes
      column = cellAt(reference)?.column ?? column + 1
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

/** The last width often reaches to column 16,384, far beyond what the sheet will have. */
function columnWidths(worksheet: XmlElement, columnCount: number) {
  const widths: Record<number, { w: number }> = {}
  for (const { attributes } of children(child(worksheet, "cols"), "col")) {
    const [w, end] = [Math.round(Number(attributes["width"]) * PIXELS_PER_CHARACTER), Number(attributes["max"])]
    if (!(w > 0)) continue
    for (let column = Math.max(0, Number(attributes["min"]) - 1); column < Math.min(end, columnCount); column++)
      widths[column] = { w }
  }
  return widths
}

/** Gives ids in the order of first use, and the same one to formats that look the same. */
function createStyles(styleSheet: XmlElement | undefined) {
  const formats = readStyles(styleSheet).map((style) => style && { style, key: JSON.stringify(style) })
  const ids = new Map<string, string>()
  const used: Record<string, Style> = {}

  function use(index: number) {
    // The first format is that of every cell which nobody has formatted.
    const format = index > 0 ? formats[index] : undefined
    if (!format) return undefined
    const id = ids.get(format.key) ?? `st${ids.size}`
    ids.set(format.key, id)
    used[id] = format.style
    return { id, style: format.style }
  }

  return { use, used }
}

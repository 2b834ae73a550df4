// Extracts the text of spreadsheets, with what a cell's display leaves out: digits, raised characters and comments.

import { type CellObject, utils, type WBProps, type WorkSheet } from "@e965/xlsx"
import { numberText } from "#common/document/cell-number.ts"
import { textIn } from "#common/document/office-text.ts"
import { isTrue, parseXml } from "#common/document/xml.ts"
import { withOfficeErrors } from "#common/office/container.ts"
import { parseWorkbook } from "#common/office/workbook.ts"

/** Language models can't count more cells reliably. */
const MAX_LINE_CELLS = 20

interface Settings {
  isFrom1904: boolean
  /** Some programs leave the formulas to Excel, and save 0 as the result of each. */
  isUncalculated: boolean
}

/** Returns the name of each sheet, the range of its cells, and its rows. */
export const sheetTexts = (source: Uint8Array | string) =>
  withOfficeErrors(() => {
    const { SheetNames: names, Sheets: sheets, Workbook: properties } = parseWorkbook(source)
    return names.map((title) => ({ title, ...sheetText(sheets[title], settingsOf(properties)) }))
  })

/** The types of the package leave out how a workbook is calculated. */
const settingsOf = (properties?: WBProps & { CalcPr?: { fullCalcOnLoad?: string } }): Settings => ({
  isFrom1904: Boolean(properties?.WBProps?.date1904),
  isUncalculated: isTrue(properties?.CalcPr?.fullCalcOnLoad)
})

function sheetText(sheet: WorkSheet | undefined, settings: Settings) {
  // The package leaves out what it can't read.
  if (!sheet) return { range: "unreadable", text: "" }
  const rows: string[][] = []
  let [first, last] = [Infinity, 0]
  for (const [address, cell] of Object.entries(sheet)) {
    const text = address.startsWith("!") ? "" : contentOf(cell, settings) + commentsOf(cell)
    if (text.trim() === "") continue
    const { r: row, c: column } = utils.decode_cell(address)
    const cells = (rows[row] ??= [])
    cells[column] = /[\r\n]/.test(text) ? `"${text}"` : text.replaceAll("\t", " ")
    first = Math.min(first, column)
    last = Math.max(last, column)
  }
  if (rows.length === 0) return { text: "" }
  const lines = rows.flatMap((cells, row) => linesOfRow(cells, { row, first, isHidden: sheet["!rows"]?.[row]?.hidden }))
  return {
    range: `${addressOf(rows.findIndex(Boolean), first)}:${addressOf(rows.length - 1, last)}`,
    text: lines.join("\n")
  }
}

/** Empty cells are left out if a whole line is empty. Each line therefore begins with the address of its first cell. */
function linesOfRow(
  cells: string[],
  { row, first, isHidden }: { row: number; first: number; isHidden?: boolean | undefined }
) {
  const lines: string[] = []
  for (let column = first; column < cells.length; column += MAX_LINE_CELLS) {
    const line = cells
      .slice(column, column + MAX_LINE_CELLS)
      .join("\t")
      .trimEnd()
    if (line) lines.push(`${addressOf(row, column)}${isHidden ? " (hidden)" : ""}\t${line}`)
  }
  return lines
}

const addressOf = (row: number, column: number) => utils.encode_cell({ r: row, c: column })

function contentOf(cell: CellObject, { isFrom1904, isUncalculated }: Settings) {
  const { t: type, v: value, w: shown = String(value ?? ""), f: formula, r: richText } = cell
  if (type === "z" || (isUncalculated && value === 0)) {
    // Programs other than Excel save formulas without their results.
    if (formula) return `=${formula}`
    if (type === "z") return ""
  }
  if (type === "n" && typeof value === "number") return numberText(value, patternOf(cell), isFrom1904)
  return richText?.includes("vertAlign") ? textIn(parseXml(`<si>${richText}</si>`)) : shown
}

/** The package knows no patterns for the dates of Chinese versions of Excel, but shows them like others. */
const patternOf = ({ z: pattern, w: shown = "" }: CellObject) =>
  String(pattern || (/^\d+\/\d+\/\d+$/.test(shown) ? "m/d/yy" : "General"))

const commentsOf = ({ c: comments = [] }: CellObject) =>
  comments
    .map(({ a: author, t: text, T: isThreaded }) => {
      const name = fromXml(author ?? "").trim() || "?"
      const comment = isThreaded ? fromXml(text) : text
      // Excel begins the text of a note with the name too.
      const ownText = comment.startsWith(`${name}:`) ? comment.slice(name.length + 1) : comment
      return `{>>${name}: ${ownText.trim().replace(/\s+/g, " ")}<<}`
    })
    .join("")

/** The package returns some texts as the bytes of the XML, one character for each. */
function fromXml(text: string) {
  const isDecoded = /[^\0-\u{ff}]/u.test(text)
  const xml = isDecoded ? text : new TextDecoder().decode(Uint8Array.from(text, (byte) => byte.charCodeAt(0)))
  return parseXml(`<t>${xml}</t>`)?.text ?? xml
}

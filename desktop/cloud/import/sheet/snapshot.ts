// The format in which the writing product stores a workbook. All indexes start at 0.

import { cutText } from "#desktop/cloud/answer.ts"

export interface Workbook {
  id: string
  name: string
  sheetOrder: string[]
  sheets: Record<string, Sheet>
  styles?: Record<string, Style>
}

export interface Sheet {
  id: string
  name: string
  rowCount: number
  columnCount: number
  /** Cells by row, then by column. */
  cellData: Record<number, Record<number, Cell>>
  mergeData?: CellRange[]
  /** Widths and heights in pixels. */
  columnData?: Record<number, { w: number }>
  rowData?: Record<number, { h: number }>
}

/** `v` is the value, `f` the formula, `s` the id of the style. */
export interface Cell {
  v?: string | number | boolean
  f?: string
  s?: string
}

export interface CellRange {
  startRow: number
  startColumn: number
  endRow: number
  endColumn: number
}

interface Colour {
  rgb: string
}

export interface Style {
  /** The background. */
  bg?: Colour
  /** Bold, italic, underlined and struck through. */
  bl?: 1
  it?: 1
  ul?: { s: 1 }
  st?: { s: 1 }
  /** The font's family, size and colour. */
  ff?: string
  fs?: number
  cl?: Colour
  /** Horizontal and vertical alignment, and text wrapping. */
  ht?: number
  vt?: number
  tb?: 3
  /** The number format. */
  n?: { pattern: string }
  /** The borders. */
  bd?: Partial<Record<"t" | "b" | "l" | "r", { s: number; cl?: Colour }>>
}

const MAX_SHEET_NAME = 31
const MAX_ID_LENGTH = 60

/** Returns an empty sheet with some spare rows and columns after the last used ones. */
export const sheetOf = (position: number, name: string, lastRow: number, lastColumn: number) => ({
  id: `sheet${position}`,
  name: cutText(name || `Sheet${position}`, MAX_SHEET_NAME),
  rowCount: Math.max(1000, lastRow + 50),
  columnCount: Math.max(26, lastColumn + 8)
})

export const workbookOf = (name: string, sheets: readonly Sheet[]): Workbook => ({
  id: cutText(`imported-${name}`, MAX_ID_LENGTH),
  name,
  sheetOrder: sheets.map(({ id }) => id),
  sheets: Object.fromEntries(sheets.map((sheet) => [sheet.id, sheet]))
})

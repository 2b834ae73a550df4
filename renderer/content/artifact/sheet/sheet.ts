import { removeMarks } from "#common/document/text-marks.ts"

export const MAX_ROWS = 10_000
export const MAX_COLUMNS = 100

export interface Sheet {
  name: string
  rows: string[][]
  /** The file has more rows or columns than are kept here. */
  cut: boolean
  /** How many columns a merged cell spans, by `cellKey`. Those that it covers span none. */
  spans?: ReadonlyMap<string, number>
  /** What the file hides in a spreadsheet program. It is shown here all the same. */
  hidden?: { sheet: boolean; rows: ReadonlySet<number>; columns: ReadonlySet<number> }
}

export const cellKey = (row: number, column: number) => `${row}:${column}`

/** Reads no more rows than it keeps, so `source` may be endless. */
export function toSheet<Cell>(name: string, source: Iterable<readonly Cell[]>, text: (cell: Cell) => string): Sheet {
  const rows: string[][] = []
  let cut = false
  for (const row of source) {
    if (rows.length === MAX_ROWS) return { name, rows, cut: true }
    cut ||= row.length > MAX_COLUMNS
    rows.push(row.slice(0, MAX_COLUMNS).map(text))
  }
  return { name, rows, cut }
}

/** Returns a column's letters: 0 is A, 26 is AA. */
export const columnName = (index: number): string =>
  (index < 26 ? "" : columnName(Math.floor(index / 26) - 1)) + String.fromCharCode(65 + (index % 26))

/** Whether the row holds only a title, which runs over the empty cells to its right as in a spreadsheet program. */
export const isTitle = ([first = "", ...others]: readonly string[]) =>
  first !== "" && !isNumericText(first) && !others.some(Boolean)

/** The number can be crossed out. */
export const isNumericText = (text: string) => /^\u{f0003}?[-+]?[\d,.]+(e[-+]?\d+|%)?\u{f0003}?$/iu.test(text)

/** Returns widths in em, guessed from the first rows, as widths that follow the visible rows change while scrolling. */
export function columnWidths({ rows, spans }: Sheet) {
  const count = rows.reduce((most, row) => Math.max(most, row.length), 0)
  const sample = rows.slice(0, 200)
  // A heading over several columns would widen its first one.
  const withoutMergedCells = (row: string[], index: number) =>
    spans ? row.map((text, column) => (spans.has(cellKey(index, column)) ? "" : text)) : row
  const table = sample.flatMap((row, index) => (isTitle(row) ? [] : [withoutMergedCells(row, index)]))
  const [first = 0, ...others] = Array.from({ length: count }, (_, column) => columnWidth(table, column))
  const room = others.reduce((sum, width) => sum + width, 0)
  return count === 0 ? [] : [Math.max(first, columnWidth(sample.filter(isTitle), 0) - room), ...others]
}

function columnWidth(rows: readonly string[][], column: number) {
  const widest = Math.max(0, ...rows.map((row) => textWidth(removeMarks(row[column] ?? "").slice(0, 40))))
  return Math.min(24, Math.max(5, widest + 2))
}

const textWidth = (text: string) => text.length - 0.36 * text.replace(/[^ -~]/g, "").length

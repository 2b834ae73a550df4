// Joins the lines of table cells that are centred in their row, such as a coefficient above its error. No two cells of such
// a row need to have a common baseline.

import { type Cell, type Line, overlaps } from "#common/document/pdf/table.ts"

/** Between two cells, in letter heights, as all lengths here. */
const MIN_GAP = 0.3
/** Between the lines of a cell, and how much it varies. */
const MAX_STEP = 2.2
const MAX_DIFFERENCE = 0.15
/** How far the middle of a cell is from that of its row. Fonts differ in this. */
const MAX_SHIFT = 0.35
const MAX_CELL_LINES = 12
/** A drawing can have thousands of labels. */
const MAX_ROW_LINES = 200

/** Without "+" and "−", which can be the whole cell. */
const ENDS_WITH_SIGN = /[=≠≈≡≤≥∝∑∏∫]\s*$/

interface Row {
  /** The lines of each cell, from top to bottom. */
  cells: Cell[][]
  left: number
  right: number
  /** The baselines of the first and the last line. */
  top: number
  bottom: number
  /** The height of the letters. */
  height: number
  /** The index of the line behind it. */
  end: number
}

/** `joinTexts` joins two lines of a sentence. */
export function joinCenteredRows(lines: readonly Line[], joinTexts: (text: string, next: string) => string) {
  const joined: Line[] = []
  let index = 0
  /** The next line that isn't below the one before, or has several cells. Most pages have few. */
  let next = 0
  while (index < lines.length) {
    while (next < lines.length && (next < index || !hasNextCell(lines, next))) next++
    const row = next - index > MAX_CELL_LINES ? undefined : readRow(lines, index)
    if (row && isCentered(row) && isWhole(row, joined.at(-1), lines[row.end]) && isInTable(row, joined, lines)) {
      joined.push(toLine(row, joinTexts))
      index = row.end
    } else joined.push(lines[index++]!)
  }
  return joined
}

const hasNextCell = (lines: readonly Line[], index: number) =>
  lines[index]!.cells.length > 1 || (index > 0 && lines[index]!.bottom > lines[index - 1]!.bottom)

/** Reads cell by cell, each to the right of the others, until a line begins further left. */
function readRow(lines: readonly Line[], start: number): Row {
  const { left, bottom, height } = lines[start]!
  const row: Row = { cells: [], left, right: -Infinity, top: bottom, bottom, height, end: start }
  const maxEnd = Math.min(lines.length, start + MAX_ROW_LINES)
  while (row.end < maxEnd && !lines[row.end]!.isFilled && lines[row.end]!.cells.every((cell) => addCell(row, cell)))
    row.end++
  return row
}

/**
 * A line can have the end of a cell and the beginning of the next one. What begins below all others is in several rows, or behind
 * the table.
 */
function addCell(row: Row, cell: Cell) {
  const last = row.cells.at(-1)
  if (last && isBelow(cell, last, row.height)) last.push(cell)
  else if (cell.left > row.right + MIN_GAP * row.height && cell.bottom > row.bottom - MAX_SHIFT * row.height)
    row.cells.push([cell])
  else return false
  row.right = Math.max(row.right, cell.right)
  row.top = Math.max(row.top, cell.bottom)
  row.bottom = Math.min(row.bottom, cell.bottom)
  return true
}

function isBelow(cell: Cell, lines: readonly Cell[], height: number) {
  const above = lines.at(-2)
  const last = lines.at(-1)!
  const step = last.bottom - cell.bottom
  const usualStep = above ? above.bottom - last.bottom : step
  const isNext = step > 0 && step < MAX_STEP * height && Math.abs(step - usualStep) < MAX_DIFFERENCE * height
  return isNext && lines.length < MAX_CELL_LINES && overlaps(cell, last)
}

/** Whether the cells have a common middle, but don't begin at the same height. So do the parts of a formula with a fraction. */
function isCentered({ cells, height }: Row) {
  const isLevel = (one: number, other: number) => Math.abs(one - other) < MAX_SHIFT * height
  const [first] = cells
  return (
    first !== undefined &&
    !cells.flat().some(({ text }) => ENDS_WITH_SIGN.test(text)) &&
    cells.every((lines) => isLevel(middleOf(lines), middleOf(first))) &&
    cells.some((lines) => !isLevel(lines[0]!.bottom, first[0]!.bottom))
  )
}

/** Whether the lines before and behind the row are above and below it. Otherwise, they belong to it. */
const isWhole = ({ top, bottom, height }: Row, ...others: readonly (Line | undefined)[]) =>
  others.every(
    (other) =>
      !other || other.bottom > top + MAX_SHIFT * height || (other.top ?? other.bottom) < bottom - MAX_SHIFT * height
  )

/** Other text can have parts beside each other by chance, mostly two. */
function isInTable(row: Row, joined: readonly Line[], lines: readonly Line[]) {
  const [label = []] = row.cells
  const labelEnd = Math.max(...label.map(({ right }) => right))
  // A single cell further to the right is the end of a row.
  const recent = joined.slice(-MAX_ROW_LINES)
  const above = recent.slice(recent.findLastIndex(({ cells, left }) => cells.length === 1 && left < labelEnd) + 1)
  if (row.cells.length === 2) {
    const columns = above.some(({ cells }) => cells.length > 2) ? above.flatMap(({ cells }) => cells) : []
    const isInColumn = (line: Cell) => columns.some((column) => overlaps(column, line))
    // The heading can lack the first column.
    const isFirst = columns.every(({ left }) => left > labelEnd)
    return columns.length > 0 && row.cells.slice(isFirst ? 1 : 0).every((cell) => cell.every(isInColumn))
  }
  const next = lines[row.end]
  return above.length > 0 || (next !== undefined && (next.cells.length > 1 || isCentered(readRow(lines, row.end))))
}

function toLine(row: Row, joinTexts: (text: string, next: string) => string): Line {
  const cells = row.cells.map((lines) => ({
    text: lines.map(({ text }) => text.trim()).reduce(joinTexts),
    left: Math.min(...lines.map(({ left }) => left)),
    right: Math.max(...lines.map(({ right }) => right)),
    bottom: middleOf(lines)
  }))
  return { cells, left: row.left, top: row.top, bottom: row.bottom, height: row.height }
}

const middleOf = (lines: readonly Cell[]) => (lines[0]!.bottom + lines.at(-1)!.bottom) / 2

// Finds the tables on a page, and the column of each cell, so that an empty one doesn't move the others.

interface Cell {
  text: string
  left: number
  right: number
}

export interface Line {
  /** The parts between gaps that are wider than the letters are tall. */
  cells: Cell[]
  left: number
  bottom: number
  /** The height of the tallest letters. */
  height: number
}

type Column = Pick<Cell, "left" | "right">

/** The distance between two rows, in letter heights. */
const MAX_STEP = 2.2

/** Returns the text of each line that is a row of a table, with a tab between any two columns. */
export function alignTables(lines: readonly Line[]) {
  const rows = new Map<Line, string>()
  let start = 0
  while (start < lines.length) {
    const end = lines[start]!.cells.length > 1 ? endOfTable(lines, start) : start + 1
    const table = lines.slice(start, end)
    if (isTable(table)) alignRows(table, rows)
    start = end
  }
  return rows
}

/** Lists and program listings have a single gap in most lines, behind the number. */
function isTable(lines: readonly Line[]) {
  const full = lines.filter(({ cells }) => cells.length > 2)
  return lines.length > 1 && full.length * 2 >= lines.length
}

/** A single line without gaps, such as the second one of a heading, doesn't end a table. */
function endOfTable(lines: readonly Line[], start: number) {
  let end = start + 1
  for (let index = end; index < lines.length && index <= end + 1; index++) {
    const line = lines[index]!
    const step = lines[index - 1]!.bottom - line.bottom
    if (step <= 0 || step > line.height * MAX_STEP) break
    if (line.cells.length > 1) end = index + 1
  }
  return end
}

function alignRows(table: readonly Line[], rows: Map<Line, string>) {
  const columns = columnsOf(table)
  for (const line of table) {
    const places = line.cells.map((cell) => columns.findIndex((column) => overlaps(column, cell)))
    // A line of a list or a paragraph beside the table has gaps too.
    const isParagraph = columns.slice(0, 2).every((column) => overlaps(column, line.cells[0]!))
    if (isParagraph || new Set(places).size < places.length) continue
    const texts = columns.map(() => "")
    for (const [index, place] of places.entries()) texts[place] = line.cells[index]!.text.trim()
    rows.set(line, texts.join("\t").trimEnd())
  }
}

/** Begins with the rows that have the most cells. A heading above several columns doesn't join them. */
function columnsOf(table: readonly Line[]) {
  const columns: Column[] = []
  for (const { cells } of table.toSorted((one, other) => other.cells.length - one.cells.length))
    for (const { left, right } of cells) {
      const [column, another] = columns.filter((each) => overlaps(each, { left, right }))
      if (!column) columns.push({ left, right })
      else if (!another)
        Object.assign(column, { left: Math.min(column.left, left), right: Math.max(column.right, right) })
    }
  return columns.sort((one, other) => one.left - other.left)
}

const overlaps = (one: Column, other: Column) => one.left <= other.right && other.left <= one.right

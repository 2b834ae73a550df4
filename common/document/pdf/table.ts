// Finds the tables on a page, and the column of each cell, so that an empty one doesn't move the others.

export interface Cell {
  text: string
  left: number
  right: number
  /** The baseline. */
  bottom: number
}

export interface Line {
  /** The parts between gaps that are wider than the letters are tall. */
  cells: Cell[]
  left: number
  /** The baseline. If cells have several lines, that of the last one. */
  bottom: number
  /** The baseline of the first line, if cells have several. */
  top?: number
  /** The height of the tallest letters. */
  height: number
  /** Whether something was filled into a form here. */
  isFilled?: boolean
}

type Column = Pick<Cell, "left" | "right">

/** The distance between two rows, in letter heights, and between those of a table whose rows are equally far apart. */
const MAX_STEP = 2.2
const MAX_EVEN_STEP = 4
const MAX_DIFFERENCE = 0.15
/** A drawing can have thousands of labels. */
const MAX_ROWS = 50
/** How far the letters of one row are from a common baseline, in letter heights. Fonts differ in this. */
const MAX_SHIFT = 0.35
/** The distance between two lines of a cell. The lower half of a fraction is closer to its line. */
const MIN_STEP = 0.72
/** The most lines of a cell behind which the rest of its row is looked for. */
const MAX_CELL_LINES = 12

/** If a cell has several lines, the file continues with the next cell, which begins further up. Joins both to rows. */
export function joinRows(lines: readonly Line[]) {
  const joined: Line[] = []
  for (const [index, line] of lines.entries()) {
    const isBehindCell = lines[index - 1]?.cells.length === 1
    const row = isBehindCell ? rowOf(line, joined.slice(-MAX_CELL_LINES)) : undefined
    if (row) row.cells.push(...line.cells)
    else joined.push(line)
  }
  return joined
}

/** Finds the row that a line continues in the columns of the rows above. */
function rowOf(line: Line, recent: readonly Line[]) {
  const above = recent.filter((other) => isFull(other) && other.bottom > line.bottom + line.height)
  const columns = above.flatMap(({ cells }) => cells)
  if (!line.cells.every((cell) => columns.some((column) => overlaps(column, cell)))) return undefined
  const index = recent.findLastIndex((other) => isBeside(line, other))
  const row = recent[index]
  const isCell = recent.slice(index + 1).every((other) => row && row.bottom - other.bottom > line.height * MIN_STEP)
  return isCell ? row : undefined
}

const isFull = ({ cells }: Line) => cells.length > 2
const rightOf = ({ cells }: Line) => cells.at(-1)!.right

const isBeside = (line: Line, row: Line) =>
  Math.abs(line.bottom - row.bottom) < line.height * MAX_SHIFT && line.left > rightOf(row)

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
  const rows = lines.filter(({ cells }) => cells.length > 1)
  const full = rows.filter((row) => isFull(row) || row.top !== undefined)
  return rows.length > 1 && full.length * 2 >= rows.length && (full.length > 1 || rows.length === lines.length)
}

/** Lines without gaps, such as further ones of a cell, don't end a table unless they are wider than a column. */
function endOfTable(lines: readonly Line[], start: number) {
  let end = start + 1
  let fullest = lines[start]!
  for (let index = end; index < lines.length; index++) {
    const line = lines[index]!
    const step = stepTo(line, lines[index - 1])
    const canBeFar = isFull(fullest) && isEvenlySpaced(lines, index, start)
    const isNear =
      step < line.height * MAX_STEP || (canBeFar && fits(line, lines.slice(Math.max(start, index - MAX_ROWS), index)))
    if (step <= 0 || !isNear) break
    if (line.cells.length > 1) end = index + 1
    else if (index > end && fullest.cells.filter((cell) => overlaps(cell, line.cells[0]!)).length > 1) break
    if (line.cells.length > fullest.cells.length) fullest = line
  }
  return end
}

/** Whether another row nearby is as far from the one before, or has as much room between the letters. */
function isEvenlySpaced(lines: readonly Line[], index: number, start: number) {
  const { height } = lines[index]!
  const isAsFar = (other: number) =>
    [stepTo, stepBetweenMiddles].some((stepOf) => {
      const stepAt = (at: number) => stepOf(lines[at]!, lines[at - 1]!)
      return Math.abs(stepAt(index) - stepAt(other)) < MAX_DIFFERENCE * height
    })
  // In between are the further lines of a row.
  const nearby = [1, 2, 3].flatMap((distance) => [index - distance, index + distance])
  return (
    stepTo(lines[index]!, lines[index - 1]) < MAX_EVEN_STEP * height &&
    nearby.some((other) => other > start && other < lines.length && isAsFar(other))
  )
}

const middleOf = ({ top, bottom }: Line) => ((top ?? bottom) + bottom) / 2
const stepBetweenMiddles = (line: Line, previous: Line) => middleOf(previous) - middleOf(line)

/**
 * Whether each cell is in a column of its own, or is the first one behind a heading without it. The cells of another table
 * mostly overlap two columns.
 */
function fits({ cells }: Line, rows: readonly Line[]) {
  const columns = columnsOf(rows)
  const [first] = cells
  const others = first!.right < columns[0]!.left ? cells.slice(1) : cells
  const places = others.map((cell) => columns.filter((column) => overlaps(column, cell)))
  return places.every((found) => found.length === 1) && new Set(places.flat()).size === places.length
}

/** How far a line is below the one before. */
export const stepTo = ({ top, bottom }: Line, previous: Line | undefined) => (previous?.bottom ?? 0) - (top ?? bottom)

function alignRows(table: readonly Line[], rows: Map<Line, string>) {
  const joined = table.map((line) => ({ ...line, cells: joinShifted(line, table) }))
  const columns = joinFirst(columnsOf(joined), joined)
  for (const [index, { cells }] of joined.entries()) {
    const placed = cells.map((cell) => ({ cell, column: columns.find((column) => overlaps(column, cell)) }))
    // A line of a list or a paragraph beside the table has gaps too.
    const isParagraph = columns.slice(0, 2).every((column) => overlaps(column, cells[0]!))
    if (isParagraph || new Set(placed.map(({ column }) => column)).size < placed.length) continue
    const texts = columns.map((column) => placed.find((each) => each.column === column)?.cell.text.trim() ?? "")
    rows.set(table[index]!, texts.join("\t").trimEnd())
  }
}

/** Joins the parts of a cell that aren't on one baseline, such as ∑ and what is behind it. Other rows have one cell there. */
function joinShifted({ cells, height }: Line, table: readonly Line[]) {
  const joined: Cell[] = []
  for (const cell of cells) {
    const last = joined.at(-1)
    const isNear = last && last.bottom !== cell.bottom && cell.left - last.right < height
    if (isNear && table.some((line) => line.cells.some((other) => overlaps(other, last) && overlaps(other, cell))))
      joined[joined.length - 1] = { ...cell, text: `${last.text.trim()} ${cell.text}`, left: last.left }
    else joined.push(cell)
  }
  return joined
}

/** The heading of the first column can stand behind the end of short labels. Only longer ones show that it is theirs. */
function joinFirst(columns: Column[], table: readonly Line[]) {
  const [first, second, ...others] = columns
  if (!first || !second) return columns
  const isInBoth = ({ cells: [cell] }: Line) => overlaps(first, cell!) && overlaps(second, cell!)
  const hasBoth = ({ cells: [cell, ...next] }: Line) =>
    overlaps(first, cell!) && !overlaps(second, cell!) && next.some((other) => overlaps(second, other))
  if (!table.some((line) => line.cells.length > 1 && isInBoth(line)) || table.some(hasBoth)) return columns
  return [{ left: first.left, right: second.right }, ...others]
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

export const overlaps = (one: Column, other: Column) => one.left <= other.right && other.left <= one.right

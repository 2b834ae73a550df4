// Finds the columns of the cells in the tables of web pages.

/** The places into which a merged cell extends. Its text isn't repeated there: a number would be counted twice. */
type Continuation = "←" | "↑"

interface TableRow<Cell> {
  /** The table's head, body or foot, from which no cell extends into the next. */
  readonly section: unknown
  readonly cells: readonly Cell[]
}

/** HTML's limit. */
const MAX_SPAN = 1000
/** A page can merge cells into more places than there is memory for. */
const MAX_PLACES = 2_000_000

/**
 * Returns the cells of each row by their columns. A column in which no cell begins is left out: many tables have a last
 * row that extends over a hundred of them.
 */
export function placeCells<Cell extends object>(
  rows: readonly TableRow<Cell>[],
  attributeOf: (cell: Cell, name: "colspan" | "rowspan") => string | null | undefined
): readonly (readonly (Cell | Continuation | undefined)[])[] {
  const cellsOfRows = rows.map(({ cells }) => cells)
  const isMerged = (cell: Cell) => Boolean(attributeOf(cell, "colspan") || attributeOf(cell, "rowspan"))
  if (!cellsOfRows.some((cells) => cells.some(isMerged))) return cellsOfRows

  const spanOf = (cell: Cell, name: "colspan" | "rowspan") => {
    const span = Number.parseInt(attributeOf(cell, name) ?? "", 10)
    // A cell with a rowspan of 0 extends to the end of its section.
    return span === 0 && name === "rowspan" ? Infinity : Math.min(Math.max(span || 1, 1), MAX_SPAN)
  }
  const lefts = new Set<number>()
  let above: Placed<Cell>[] = []
  const placed = rows.map(({ section, cells }, row) => {
    above = section === rows[row - 1]?.section ? above.filter(({ bottom }) => bottom > row) : []
    const own: Placed<Cell>[] = []
    let left = 0
    let nextAbove = 0
    for (const cell of cells) {
      // Cells that extend from above take up their columns.
      for (; nextAbove < above.length && above[nextAbove]!.left <= left; nextAbove++)
        left = Math.max(left, above[nextAbove]!.right)
      const right = left + spanOf(cell, "colspan")
      own.push({ cell, left, right, bottom: row + spanOf(cell, "rowspan") })
      lefts.add(left)
      left = right
    }
    const extended = above
    const continued = own.filter(({ bottom }) => bottom > row + 1)
    if (continued.length > 0) above = [...above, ...continued].sort((one, other) => one.left - other.left)
    return { extended, own }
  })

  if (lefts.size * rows.length > MAX_PLACES) return cellsOfRows
  const columns = [...lefts].sort((one, other) => one - other)
  const indexes = new Map(columns.map((left, index) => [left, index]))
  return placed.map(({ extended, own }) => {
    const line = Array.from<Cell | Continuation | undefined>({ length: columns.length })
    const fill = ({ left, right }: Placed<Cell>, first: Cell | Continuation, others: Continuation) => {
      const start = indexes.get(left)!
      for (let index = start; index < columns.length && columns[index]! < right; index++)
        line[index] = index === start ? first : others
    }
    for (const each of extended) fill(each, "↑", "↑")
    for (const each of own) fill(each, each.cell, "←")
    return line
  })
}

interface Placed<Cell> {
  readonly cell: Cell
  readonly left: number
  readonly right: number
  readonly bottom: number
}

interface TableTraits {
  readonly role: string | null | undefined
  readonly rows: readonly TableRow<unknown>[]
  readonly hasHeaderCells: boolean
  /** Whether it contains headings or forms. */
  readonly hasPageParts: boolean
  /** Whether it contains another table with columns. */
  readonly hasInnerTable: boolean
}

/** Whether a table is one of data, and not the layout of a page. */
export const isDataTable = ({ role, rows, hasHeaderCells, hasPageParts, hasInnerTable }: TableTraits) =>
  !/^(presentation|none)$/.test(role ?? "") && !hasInnerTable && (hasHeaderCells || !hasPageParts) && hasColumns(rows)

export const hasColumns = (rows: readonly TableRow<unknown>[]) =>
  rows.length > 1 && rows.some(({ cells }) => cells.length > 1)

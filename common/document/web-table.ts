// Finds the columns of the cells in the tables of web pages.

/** The places into which a merged cell extends. Its text isn't repeated there: a number would be counted twice. */
type Continuation = "←" | "↑"

interface TableElement<Element> {
  readonly localName: string
  readonly children: ArrayLike<Element>
  getAttribute(name: string): string | null
  closest(selector: string): Element | null
  querySelector(selector: string): Element | null
  querySelectorAll(selector: string): ArrayLike<Element>
}

export type TableGrid<Element> = ReadonlyMap<Element, readonly (Element | Continuation | undefined)[]>

/** Tables with these are the layout of a page. */
const PAGE_PARTS = "h1, h2, h3, form"
/** HTML's limit. */
const MAX_SPAN = 1000

/** Returns the cells of each row by their columns, and undefined for a table that a page uses for its layout. */
export function tableGrid<Element extends TableElement<Element>>(table: Element): TableGrid<Element> | undefined {
  const isLayout =
    /^(presentation|none)$/.test(table.getAttribute("role") ?? "") ||
    !hasColumns(rowsOf(table)) ||
    table.querySelector(PAGE_PARTS) !== null ||
    Array.from(table.querySelectorAll("table")).some((inner) => hasColumns(rowsOf(inner)))
  return isLayout ? undefined : placeCells(rowsOf(table))
}

const rowsOf = <Element extends TableElement<Element>>(table: Element) =>
  Array.from(table.querySelectorAll("tr")).filter((row) => row.closest("table") === table)

const hasColumns = <Element extends TableElement<Element>>(rows: readonly Element[]) =>
  rows.length > 1 && rows.some((row) => row.children.length > 1)

function placeCells<Element extends TableElement<Element>>(rows: readonly Element[]) {
  const grid = rows.map((): (Element | Continuation | undefined)[] => [])
  for (const [top, row] of rows.entries()) {
    let left = 0
    for (const cell of Array.from(row.children).filter(({ localName }) => /^t[dh]$/.test(localName))) {
      while (grid[top]![left] !== undefined) left++
      const right = left + spanOf(cell, "colspan")
      for (const [index, covered] of grid.slice(top, top + spanOf(cell, "rowspan")).entries())
        for (let column = left; column < right; column++) covered[column] = index > 0 ? "↑" : column > left ? "←" : cell
      left = right
    }
  }
  return new Map(rows.map((row, index) => [row, Array.from(grid[index]!)]))
}

const spanOf = <Element extends TableElement<Element>>(cell: Element, name: string) =>
  Math.min(Math.max(Number.parseInt(cell.getAttribute(name) ?? "", 10) || 1, 1), MAX_SPAN)

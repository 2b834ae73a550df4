// Finds the columns of the cells in the tables of a page.

import { hasColumns, isDataTable, placeCells } from "#common/document/web-table.ts"
import { attribute, matches, tagOf } from "#desktop/workbench/injected/research/dom.ts"

/** Many sites build tables of other elements, which have roles for screen readers. */
const TABLE = "table, [role=table], [role=grid], [role=treegrid]"
const ROW = "tr, [role=row]"
const HEADER = "th, [role=columnheader], [role=rowheader]"
const CELL = `[role=cell], [role=gridcell], ${HEADER}`
/** A table with these is the layout of a page, if it has no headers. */
const PAGE_PARTS = "h1, h2, h3, form"
/** A table with more of them is the layout of a page. */
const MAX_INNER_TABLES = 20

export type TableGrid = ReadonlyMap<Element, ReturnType<typeof placeCells<Element>>[number]>

export const tableAround = (element: Element) => (matches(element, ROW) ? element.closest(TABLE) : null)

/** Returns the cells of each row by their columns, and undefined for a table that a page uses for its layout. */
export function tableGrid(table: Element): TableGrid | undefined {
  const innerTables = table.querySelectorAll(TABLE)
  if (innerTables.length > MAX_INNER_TABLES) return undefined
  const rows = rowsOf(table)
  const traits = {
    role: attribute(table, "role"),
    rows,
    hasHeaderCells: table.querySelector(HEADER) !== null,
    hasPageParts: table.querySelector(PAGE_PARTS) !== null,
    hasInnerTable: Array.from(innerTables).some((inner) => hasColumns(rowsOf(inner)))
  }
  if (!isDataTable(traits)) return undefined
  const grid = placeCells(rows, attribute)
  return new Map(rows.map(({ row }, index) => [row, grid[index]!]))
}

const rowsOf = (table: Element) =>
  Array.from(table.querySelectorAll(ROW))
    .filter((row) => row.closest(TABLE) === table)
    .map((row) => ({ row, section: row.parentNode, cells: cellsOf(row) }))

const cellsOf = (row: Element) =>
  tagOf(row) === "tr"
    ? Array.from((row as HTMLTableRowElement).cells)
    : Array.from(row.children).filter((cell) => matches(cell, CELL))

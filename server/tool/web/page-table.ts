// Writes the tables of web pages.

import { hasColumns, isDataTable, placeCells } from "#common/document/web-table.ts"

interface PageCell {
  readonly text: string
  readonly isHeader: boolean
  readonly attributes: Readonly<Partial<Record<string, string>>>
}

export interface PageTable {
  readonly role: string | undefined
  readonly rows: { readonly section: unknown; readonly cells: PageCell[] }[]
  hasPageParts: boolean
  hasInnerTable: boolean
}

export function addInnerTable(table: PageTable, inner: PageTable) {
  table.hasPageParts ||= inner.hasPageParts
  table.hasInnerTable ||= inner.hasInnerTable || hasColumns(inner.rows)
}

/** Leaves out empty rows and columns, which only make room between others. */
export function writeTable(table: PageTable, isMarkdown: boolean) {
  const { rows } = table
  const hasHeaderCells = rows.some(({ cells }) => cells.some(({ isHeader }) => isHeader))
  const isData = isDataTable({ ...table, hasHeaderCells })
  const grid = placeCells(rows, ({ attributes }, name) => attributes[name])
  const textOf = (place: (typeof grid)[number][number]) => (typeof place === "object" ? place.text : "")
  const filledColumns = new Set<number>()
  for (const row of grid) {
    for (const [column, place] of row.entries()) if (textOf(place)) filledColumns.add(column)
  }
  const columns = [...filledColumns].sort((one, other) => one - other)
  const filledRows = grid.filter((row) => row.some(textOf)).map((row) => columns.map((column) => row[column]))
  if (!isData)
    return filledRows.map((row) => writeLayoutRow(row.map(textOf), isMarkdown)).join(isMarkdown ? "\n\n" : "\n")

  const lineBreak = isMarkdown ? "<br>" : " "
  const lines = filledRows.map((row) =>
    row.map((place) => (typeof place === "object" ? place.text.replace(/\s*\n\s*/g, lineBreak) : (place ?? "")))
  )
  if (!isMarkdown) return lines.map((row) => row.join("\t").trimEnd()).join("\n")
  const [first, ...others] = filledRows[0]!.flatMap((place) => (typeof place === "object" ? place.isHeader : []))
  const hasHeader = !first || others.length === 0 || others.includes(true)
  const [header = [], ...rest] = hasHeader ? lines : [columns.map(() => ""), ...lines]
  return [header, columns.map(() => "---"), ...rest]
    .map((row) => `| ${row.map((text) => text.replaceAll("|", "\\|")).join(" | ")} |`)
    .join("\n")
}

/** A page's layout can also have rows of numbers, whose columns are kept. */
function writeLayoutRow(texts: readonly string[], isMarkdown: boolean) {
  const length = texts.findLastIndex(Boolean) + 1
  if (!texts.some((text) => /^#+ |\n/.test(text))) return texts.slice(0, length).join(isMarkdown ? " | " : "\t")
  return texts.filter(Boolean).join(isMarkdown ? "\n\n" : "\n")
}

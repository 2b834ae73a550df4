import { openArchive } from "#renderer/content/artifact/archive/zip.ts"
import { MAX_COLUMNS, MAX_ROWS, toSheet } from "#renderer/content/artifact/sheet/sheet.ts"

const TABLE = "urn:oasis:names:tc:opendocument:xmlns:table:1.0"

export async function readOpenDocumentSheets(bytes: Uint8Array) {
  const content = await (await openArchive(bytes)).readXML("content.xml")
  return Array.from(content.querySelectorAll("spreadsheet > table"), (table) => {
    const rows = Array.from(table.querySelectorAll("table-row"), (row) => toRun(row, "rows", cellsOf(row)))
    return toSheet(table.getAttributeNS(TABLE, "name") ?? "", expand(rows, MAX_ROWS), String)
  })
}

function cellsOf(row: Element) {
  const cells = Array.from(row.children, (cell) => {
    const lines = Array.from(cell.querySelectorAll(":scope > p"), (paragraph) => paragraph.textContent)
    return toRun(cell, "columns", lines.join("\n"))
  })
  return expand(cells, MAX_COLUMNS)
}

const toRun = <Value>(element: Element, what: "rows" | "columns", value: Value) => ({
  value,
  times: Number(element.getAttributeNS(TABLE, `number-${what}-repeated`)) || 1
})

/**
 * Repeats the values, but drops empty ones at the end: a sheet ends in a million repetitions of an empty row. One more
 * than `limit` is kept, to tell that the sheet was cut.
 */
function expand<Value extends { length: number }>(runs: { value: Value; times: number }[], limit: number) {
  const values: Value[] = []
  for (const { value, times } of runs.slice(0, runs.findLastIndex((run) => run.value.length > 0) + 1)) {
    for (let count = 0; count < times && values.length <= limit; count++) values.push(value)
  }
  return values
}

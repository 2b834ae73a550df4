/*
 * Lays out the data of `console.table` as text. `rowsOf` splits it into rows, each row becomes a
 * set of named cells, and the column names decide which cells are printed.
 */
import { boundedData } from "#server/codemode/boundary.ts"
import { formatConsoleArgument } from "#server/codemode/interpreter/console/text.ts"
import { joinTexts } from "#server/codemode/interpreter/size.ts"
import { containsOpaqueReference, isDataObject, type Value } from "#server/codemode/interpreter/value.ts"

/** Formats a table with one line per row and tabs between the cells. */
export function formatConsoleTable([data, columns]: Value[]) {
  if (data === undefined) return "undefined"
  if (containsOpaqueReference(data)) return "[CodeMode reference]"
  const given = Array.isArray(columns) ? columns.filter((name) => typeof name === "string") : undefined
  const rows = rowsOf(boundedData(data, "console.table argument"))
  // A row that isn't an object gets a "Value" column: [1, {a: 2}] has the columns "Value" and "a".
  const cells = rows.map(([, item]) => (isDataObject(item) ? item : { Value: item }))
  // Without given columns, the keys of all rows are used, each once, in order of first appearance.
  const names = given ?? [...new Set(cells.flatMap(Object.keys))]
  const lines = rows.map(([index], row) => [index, ...names.map((name) => cellText(cells[row]?.[name]))])
  const texts = [["(index)", ...names], ...lines].map((line) => joinTexts(line, "\t", "console.table output"))
  return joinTexts(texts, "\n", "console.table output")
}

function rowsOf(data: Value): [index: string, item: Value][] {
  if (Array.isArray(data)) return data.map((item, index) => [String(index), item])
  // A single plain value becomes one row with the index 0.
  return isDataObject(data) ? Object.entries(data) : [["0", data]]
}

/**
 * A cell that a row lacks is left blank.
 */
const cellText = (value: Value) => (value === undefined ? "" : formatConsoleArgument(value))

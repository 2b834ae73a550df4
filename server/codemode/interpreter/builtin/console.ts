// `console`. Each call adds one entry to the log of the run.

import type { Node } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import type { ServerConnection } from "#server/codemode/interpreter/server-connection.ts"
import { joinTexts } from "#server/codemode/interpreter/size.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import {
  containsOpaqueReference,
  type DataObject,
  isDataObject,
  isSandboxValue,
  Reference,
  SandboxMap,
  SandboxPromise,
  SandboxSet,
  type Value
} from "#server/codemode/interpreter/value.ts"

/**
 * The methods that differ only in the start of their log entry. `dir` and `table` have their own
 * formats and are handled before the lookup.
 */
const prefixes = new Map([
  ["log", ""],
  ["info", ""],
  ["warn", "[warn] "],
  ["error", "[error] "],
  ["debug", "[debug] "]
])

export function invokeConsole(server: ServerConnection, name: string, args: Value[], node: Node): undefined {
  // Looks at the first argument only. A string is logged without quotes, as in `console.log`.
  if (name === "dir") return server.log(args.length === 0 ? "undefined" : formatConsoleArgument(args[0])) as undefined
  if (name === "table") return server.log(formatConsoleTable(args)) as undefined
  const prefix = prefixes.get(name)
  // Compares with undefined because the empty prefix of `log` and `info` is a valid result.
  if (prefix === undefined) throw unavailable(`console.${name}`, node)
  server.log(prefix + joinTexts(args.map(formatConsoleArgument), " ", `console.${name} output`, node))
}

/** Formats a table with one line per row and tabs between the cells. */
function formatConsoleTable([data, columns]: Value[]) {
  if (data === undefined) return "undefined"
  // Comes before `boundedData`, so that a table of references logs a placeholder and doesn't
  // depend on the data check.
  if (containsOpaqueReference(data)) return "[CodeMode reference]"
  // Names that aren't strings are dropped, and a second argument that isn't an array is ignored.
  // In that case the columns come from the rows.
  const chosenColumns = Array.isArray(columns) ? columns.filter((name) => typeof name === "string") : undefined
  const rows = rowsOf(boundedData(data, "console.table argument"))
  // A row that isn't a data object gets a single column called "Value". For `[{ a: 1 }, 5]` the
  // columns are "a" and "Value", the first line has 1 under "a", and the second has 5 under
  // "Value".
  const cells = rows.map(([, item]) => (isDataObject(item) ? item : { Value: item }))
  // Collects the names from all rows in the order of their first appearance. The set removes
  // repetitions.
  const names = chosenColumns ?? [...new Set(cells.flatMap(Object.keys))]
  const lines = rows.map(([index], row) => [index, ...names.map((name) => cellText(cells[row]?.[name]))])
  const texts = [["(index)", ...names], ...lines].map((line) => joinTexts(line, "\t", "console.table output"))
  return joinTexts(texts, "\n", "console.table output")
}

/**
 * The index column shows the position for arrays and the member name for objects. Any other value
 * becomes a single row with the index "0".
 */
function rowsOf(data: Value): [index: string, item: Value][] {
  if (Array.isArray(data)) return data.map((item, index) => [String(index), item])
  return isDataObject(data) ? Object.entries(data) : [["0", data]]
}

/**
 * A row without a member in this column leaves its cell empty, while a member that is null shows
 * as "null".
 */
const cellText = (value: Value) => (value === undefined ? "" : formatConsoleArgument(value))

/**
 * The outermost value has depth 0, so nine levels are written out and a container on the tenth
 * becomes "...". Strings, numbers and dates are still shown there, since they are handled before
 * the depth check.
 */
const MAX_DEPTH = 8

/** Formats a value. Strings are quoted only inside of other values. */
const formatConsoleArgument = (value: Value) =>
  value === undefined || typeof value === "string" ? String(value) : formatConsoleValue(value, new Set(), 0)

/**
 * `path` holds only the values that enclose the current one. An object that occurs twice side by
 * side is therefore written twice, and "[Circular]" appears only where a value contains itself.
 */
function formatConsoleValue(value: Value, path: Set<Value>, depth: number): string {
  if (value === null || value === undefined) return "null"
  if (typeof value === "string") return JSON.stringify(value)
  if (typeof value !== "object") return String(value)
  if (value instanceof SandboxPromise) return "[Promise (await it to get its value)]"
  const isCollection = value instanceof SandboxMap || value instanceof SandboxSet
  // Dates, URLs and the like are written as their text, without quotes. `Map` and `Set` go on,
  // because their members need formatting.
  if (isSandboxValue(value) && !isCollection) return coerceToString(value)
  if (depth > MAX_DEPTH) return "..."
  if (path.has(value)) return "[Circular]"
  // Must come before the members are listed, or the log would show the internal fields of the
  // reference.
  if (value instanceof Reference) return "[CodeMode reference]"

  path.add(value)
  const format = (member: Value) => formatConsoleValue(member, path, depth + 1)
  try {
    // The contents are formatted as an array of pairs, so `new Map([["a", 1]])` gives `Map(1)
    // [["a",1]]`. The extra arrays use up depth too: a value in a map is three levels below the
    // map.
    if (value instanceof SandboxMap)
      return `Map(${value.map.size}) ${format(Array.from(value.map, (pair) => [...pair]))}`
    if (value instanceof SandboxSet) return `Set(${value.set.size}) ${format([...value.set])}`
    if (Array.isArray(value)) return `[${join(Array.from(value, format))}]`
    const members = Object.entries(value as DataObject)
    return `{${join(members.map(([name, member]) => `${JSON.stringify(name)}:${format(member)}`))}}`
  } finally {
    // Runs even if a text grows too long and throws. Without it, the next occurrence of the value
    // beside this one would be taken for a cycle.
    path.delete(value)
  }
}

/**
 * Used on every level of nesting, so the limit applies to each partial text and not just to the
 * final one.
 */
const join = (texts: string[]) => joinTexts(texts, ",", "Console output")

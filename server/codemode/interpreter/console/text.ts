/*
 * Turns a value into console text by recursion: lists and objects print much like JSON, and a Map
 * or Set prints its size and then its members as a list. A set of open ancestors and a depth count
 * travel along and end the recursion on cycles and deep nesting.
 */
import { coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import { joinTexts } from "#server/codemode/interpreter/size.ts"
import {
  type DataObject,
  isSandboxValue,
  Reference,
  SandboxMap,
  SandboxPromise,
  SandboxSet,
  type Value
} from "#server/codemode/interpreter/value.ts"

const MAX_DEPTH = 8

/** Formats a value. Strings are quoted only inside of other values. */
export const formatConsoleArgument = (value: Value) =>
  value === undefined || typeof value === "string" ? String(value) : formatConsoleValue(value, new Set(), 0)

function formatConsoleValue(value: Value, path: Set<Value>, depth: number): string {
  if (value === null || value === undefined) return "null"
  if (typeof value === "string") return JSON.stringify(value)
  if (typeof value !== "object") return String(value)
  if (value instanceof SandboxPromise) return "[Promise (await it to get its value)]"
  const isCollection = value instanceof SandboxMap || value instanceof SandboxSet
  if (isSandboxValue(value) && !isCollection) return coerceToString(value)
  // The outermost value has depth 0, so containers at depths 0 to 8 are printed and one at depth 9
  // becomes `...`. A Map uses levels faster: its list of pairs is at depth 1 and each pair at 2.
  if (depth > MAX_DEPTH) return "..."
  if (path.has(value)) return "[Circular]"
  if (value instanceof Reference) return "[CodeMode reference]"

  path.add(value)
  const format = (member: Value) => formatConsoleValue(member, path, depth + 1)
  try {
    if (value instanceof SandboxMap)
      return `Map(${value.map.size}) ${format(Array.from(value.map, (pair) => [...pair]))}`
    if (value instanceof SandboxSet) return `Set(${value.set.size}) ${format([...value.set])}`
    if (Array.isArray(value)) return `[${join(Array.from(value, format))}]`
    const members = Object.entries(value as DataObject)
    return `{${join(members.map(([name, member]) => `${JSON.stringify(name)}:${format(member)}`))}}`
  } finally {
    // Without this removal, the second `a` in `[a, a]` would print as circular, although it is
    // only repeated.
    path.delete(value)
  }
}

const join = (texts: string[]) => joinTexts(texts, ",", "Console output")

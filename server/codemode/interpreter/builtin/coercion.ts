// Converts values to strings and numbers, for operators, built-in functions, and `String`, `Number` and similar
// functions.

import type { Node } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { checkTextLength, joinTexts } from "#server/codemode/interpreter/size.ts"
import {
  type CoercionFunction,
  containsOpaqueReference,
  isSandboxValue,
  SandboxDate,
  SandboxMap,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
  type UriFunction,
  type Value
} from "#server/codemode/interpreter/value.ts"

/**
 * Doesn't refuse references. An object that matches no case below becomes "[object Object]", so
 * callers that need data must check the value first, as `uriArgument` and `toPropertyKey` do.
 */
export function coerceToString(value: Value): string {
  if (typeof value !== "object" || value === null) return String(value)
  // `Array.from` also visits holes, so they become empty texts just like null. Nested arrays are
  // joined by the same rule: `[1, null, [2, 3]]` gives "1,,2,3".
  if (Array.isArray(value)) return joinTexts(Array.from(value, itemText), ",", "String")
  if (value instanceof SandboxDate) return dateText(value)
  if (value instanceof SandboxRegExp) return String(value.regex)
  if (value instanceof SandboxMap) return "[object Map]"
  if (value instanceof SandboxSet) return "[object Set]"
  if (value instanceof SandboxURL) return value.url.href
  if (value instanceof SandboxURLSearchParams) return queryText(value)
  return "[object Object]"
}

/** The form of an item in a joined array. */
export const itemText = (item: Value) => (item === null || item === undefined ? "" : coerceToString(item))

function queryText({ params }: SandboxURLSearchParams) {
  let length = 0
  for (const [name, value] of params) length += name.length + value.length
  // Must come before `toString`, so that the limit applies before the escaped text is built.
  checkEncodedLength(length, "URLSearchParams")
  return params.toString()
}

/** Escaping turns an ASCII character into three characters, and a Chinese one into nine, so the limit is lower here. */
const checkEncodedLength = (length: number, label: string) => checkTextLength(length * 4, label)

/** Always in ISO format, so that the result doesn't depend on the server's time zone. */
const dateText = ({ time }: SandboxDate) => (Number.isFinite(time) ? new Date(time).toISOString() : "Invalid Date")

/**
 * A date counts as its time, which is NaN if it is invalid. Other objects take the detour through
 * their text: `[]` becomes "" and then 0, `["5"]` becomes 5, and `[1, 2]` becomes "1,2" and then
 * NaN.
 */
export function coerceToNumber(value: Value): number {
  if (value instanceof SandboxDate) return value.time
  return Number(typeof value === "object" && value !== null ? coerceToString(value) : value)
}

/** Returns an argument that must be data as a string. */
export function uriArgument(value: Value, label: string) {
  const text = coerceToString(boundedData(value, label))
  checkEncodedLength(text.length, label)
  return text
}

/**
 * A missing argument is the same as undefined here, so `String()` returns "undefined" and
 * `Number()` returns NaN. Further arguments are ignored, which matters when a function is passed
 * to `map`: `parseInt` gets the index as its radix, so `['1', '2', '3'].map(parseInt)` yields 1,
 * NaN, NaN.
 */
export function invokeCoercion({ name }: CoercionFunction, [value, radix]: readonly Value[], node: Node): Value {
  // Sandbox values skip the data check, because each of them has a defined text. Everything else
  // must pass it, even for `Boolean`, which doesn't look inside of the value.
  if (!isSandboxValue(value)) boundedData(value, `${name} input`)
  switch (name) {
    case "Number":
      return coerceToNumber(value)
    case "String":
      return coerceToString(value)
    case "Boolean":
      return Boolean(value)
    case "parseFloat":
      return parseFloat(coerceToString(value))
    case "parseInt":
      // The radix is dropped for sandbox values. The text of `new Date(0)` starts with "1970", so
      // the result is 1970 even with a radix of 16, which would otherwise give 6512.
      return parseInteger(value, isSandboxValue(value) ? undefined : radix, name, node)
  }
}

export function parseInteger(value: Value, radix: Value, name: string, node: Node) {
  // A radix in the form of a string is refused, not converted. The name is a parameter so that
  // `parseInt` and `Number.parseInt` each appear under their own name in the message.
  if (radix !== undefined && typeof radix !== "number") {
    throw new InterpreterRuntimeError(`${name} expects a numeric radix.`, node)
  }
  return parseInt(coerceToString(value), radix)
}

const uriFunctions = { encodeURI, encodeURIComponent, decodeURI, decodeURIComponent }

export function invokeUriFunction({ name }: UriFunction, [value]: readonly Value[], node: Node) {
  const text = uriArgument(value, `${name} input`)
  try {
    // Throws a `URIError` for text that can't be converted, such as half of a surrogate pair when
    // encoding, or an incomplete escape sequence when decoding.
    return uriFunctions[name](text)
  } catch (error) {
    const { message } = error as URIError
    throw new InterpreterRuntimeError(`${name} received malformed URI data: ${message}`, node).withType("URIError")
  }
}

export function toPropertyKey(value: Value, node: Node) {
  // Without this check, different references would all turn into the same key, "[object Object]".
  if (containsOpaqueReference(value))
    throw new InterpreterRuntimeError("Property keys must be data values in CodeMode.", node, "InvalidDataValue")
  return coerceToString(value)
}

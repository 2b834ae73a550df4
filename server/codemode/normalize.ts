// Converts any error of a run: to a diagnostic for the model, or to a value for a catch clause of the script.

import type { Node } from "acorn"
import { copyOut } from "#server/codemode/boundary.ts"
import {
  type Diagnostic,
  InterpreterRuntimeError,
  ProgramThrow,
  ToolError,
  ToolRuntimeError
} from "#server/codemode/diagnostic.ts"
import {
  containsRuntimeReference,
  createErrorValue,
  errorNames,
  type Value
} from "#server/codemode/interpreter/value.ts"

/**
 * Checks run from the most specific class to the general fallback in the last line, which also
 * takes thrown values that aren't errors.
 */
export function normalizeError(failure: unknown): Diagnostic {
  if (failure instanceof InterpreterRuntimeError) {
    const { kind, message, node, suggestions } = failure
    const location = locationOf(node)
    return {
      kind,
      message: message + formatLocation(location),
      ...(location && { location }),
      ...(suggestions && { suggestions })
    }
  }
  if (failure instanceof ToolRuntimeError) {
    const { kind, message, suggestions } = failure
    // An empty list is left out, so the member is present only if there is something to suggest.
    return { kind, message, ...(suggestions.length > 0 && { suggestions }) }
  }
  if (failure instanceof ToolError) return { kind: "ToolFailure", message: publicErrorMessage(failure) }
  if (failure instanceof ProgramThrow)
    return { kind: "ExecutionFailure", message: `Uncaught: ${thrownText(failure.value as Value)}` }
  // Matches the engine's "Maximum call stack size exceeded" and the "Too much recursion" that
  // parseProgram throws. Other range errors, such as an invalid array length, keep their own
  // message below.
  if (failure instanceof RangeError && /call stack|recursion/i.test(failure.message))
    return { kind: "ExecutionFailure", message: "Execution exceeded the maximum nesting depth." }
  const isSyntax = failure instanceof Error && failure.name === "SyntaxError"
  return { kind: isSyntax ? "ParseError" : "ExecutionFailure", message: publicErrorMessage(failure) }
}

function locationOf(node: Node | undefined) {
  const start = node?.loc?.start
  return start && { line: start.line, column: start.column + 1 }
}

const formatLocation = (location: Diagnostic["location"]) =>
  location ? ` (line ${location.line}, column ${location.column})` : ""

const publicErrorMessage = (failure: unknown) =>
  failure instanceof Error ? failure.message || failure.name : String(failure)

function thrownText(value: Value) {
  if (containsRuntimeReference(value)) return "a non-data value"
  if (typeof value === "string") return value
  if (typeof value === "object" && value !== null && !Array.isArray(value)) {
    // A thrown object with a text as its message is shown by that text alone: `throw { message:
    // "no", code: 3 }` gives "Uncaught: no".
    const { message } = value as { message?: Value }
    if (typeof message === "string") return message
  }
  try {
    // JSON.stringify returns undefined for input such as undefined, and String then supplies the
    // text.
    return JSON.stringify(copyOut(value, false)) ?? String(value)
  } catch {
    return "a value that is too large"
  }
}

/** Returns the value that a catch clause of the script receives. */
export function caughtErrorValue(failure: unknown): Value {
  if (failure instanceof ProgramThrow) return failure.value as Value
  // Takes the bare message, without the location that normalizeError appends for the model.
  if (failure instanceof InterpreterRuntimeError) return createErrorValue(failure.name, failure.message)
  // Names that aren't in the list become a plain "Error".
  const type = errorNames.find((name) => failure instanceof Error && failure.name === name)
  return createErrorValue(type ?? "Error", normalizeError(failure).message)
}

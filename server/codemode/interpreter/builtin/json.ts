/*
 * Converts script values to JSON text and back. Both directions pass through `copyIn`, so the text
 * is made from a checked copy, and parsed data is checked before the script gets it. With
 * indentation, the size is estimated before any text is built.
 */
import type { Node } from "acorn"
import { copyIn, copyOut } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { checkTextLength } from "#server/codemode/interpreter/size.ts"
import { unavailable, unsupportedSyntax } from "#server/codemode/interpreter/unsupported.ts"
import { CodeModeFunction, type Value } from "#server/codemode/interpreter/value.ts"

export function invokeJsonMethod(name: string, args: Value[], node: Node): Value {
  if (name === "stringify") return stringify(args, node)
  if (name === "parse") return parse(args, node)
  throw unavailable(`JSON.${name}`, node)
}

function stringify([value, replacer, space]: Value[], node: Node) {
  // Only functions and arrays count as replacers. Other values are ignored, so the common
  // `JSON.stringify(value, null, 2)` works.
  if (Array.isArray(replacer) || replacer instanceof CodeModeFunction) {
    throw unsupportedSyntax(node, "JSON.stringify replacers are not supported in CodeMode.")
  }
  const data = copyIn(value, "JSON.stringify value")
  const indentation = typeof space === "number" || typeof space === "string" ? space : undefined
  // Indentation can make the text far longer than the data if it is deeply nested. For `{ a: [1,
  // 2] }` the levels add up to 0 + 1 + 2 + 2 = 5, so 50 characters are checked.
  if (indentation !== undefined) checkTextLength(10 * linesTimesDepth(data), "JSON.stringify result", node)
  return JSON.stringify(copyOut(data, false), undefined, indentation)
}

/** The total number of indentation levels in the output. Each level has ten characters at most. */
const linesTimesDepth = (value: Value, depth = 0): number =>
  typeof value === "object" && value !== null
    ? Object.values(value).reduce<number>((sum, member) => sum + linesTimesDepth(member, depth + 1), depth)
    : depth

function parse([text]: Value[], node: Node) {
  if (typeof text !== "string") throw new InterpreterRuntimeError("JSON.parse expects a string.", node)
  try {
    // The copy is made inside of the `try`, so a blocked property such as `__proto__` is also
    // reported as a `SyntaxError`.
    return copyIn(JSON.parse(text), "JSON.parse result")
  } catch (error) {
    const { message } = error as Error
    throw new InterpreterRuntimeError(`JSON.parse received invalid JSON: ${message}`, node).withType("SyntaxError")
  }
}

/*
 * Runs the functions that scripts call on `Array` itself, and refuses unknown names. `from` first
 * tries the source as something whose items can be spread, and only then as an object with a
 * numeric `length`.
 */
import type { Node } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { unavailable } from "#server/codemode/interpreter/builtin/refusal.ts"
import { spreadItems } from "#server/codemode/interpreter/callback.ts"
import { checkItemCount } from "#server/codemode/interpreter/size.ts"
import { unsupportedSyntax } from "#server/codemode/interpreter/unsupported.ts"
import { isDataObject, isSandboxValue, type Value } from "#server/codemode/interpreter/value.ts"

export function invokeArrayStatic(name: string, args: Value[], node: Node): Value {
  switch (name) {
    case "isArray":
      return Array.isArray(args[0])
    case "of":
      // The list of arguments itself becomes the script's array.
      return args
    case "from":
      return from(args, node)
    default:
      throw unavailable(`Array.${name}`, node)
  }
}

function from(args: Value[], node: Node) {
  if (args.length > 1) {
    throw unsupportedSyntax(
      node,
      "Array.from(...) does not support a map function in CodeMode; call .map() on the result instead."
    )
  }
  // Sandbox values skip `boundedData`; other input has to pass it first.
  const source = isSandboxValue(args[0]) ? args[0] : boundedData(args[0], "Array.from input")
  const items = spreadItems(source)
  if (items) return items
  if (isDataObject(source) && typeof source["length"] === "number") {
    // Must come before the array is created, because the script chooses the length freely.
    checkItemCount(source["length"], "Array.from result", node)
    // Missing indexes give undefined: `{ length: 2, 0: 'a' }` becomes "a" and undefined.
    return Array.from({ length: source["length"] }, (_, index) => source[index])
  }
  throw new InterpreterRuntimeError("Array.from expects an array, string, Map, Set, or array-like value.", node)
}

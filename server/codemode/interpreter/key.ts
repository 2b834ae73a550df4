// Converts and lists property keys.

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import { indexKeys } from "#server/codemode/interpreter/builtin/object.ts"
import type { Machine } from "#server/codemode/interpreter/evaluator.ts"
import { containsOpaqueReference, isDataObject, ToolReference, type Value } from "#server/codemode/interpreter/value.ts"

export function toPropertyKey(value: Value, node: Node) {
  // Checked before the conversion, so that a function or tool reference is an error and doesn't
  // turn into some text that is then used as a key.
  if (containsOpaqueReference(value))
    throw new InterpreterRuntimeError("Property keys must be data values in CodeMode.", node, "InvalidDataValue")
  return coerceToString(value)
}

/** Returns undefined if the value has no keys. */
export function enumerableKeys({ outside }: Machine, value: Value) {
  // A tool reference holds just a path, so its names have to be asked for.
  if (value instanceof ToolReference) return outside.toolKeys(value.path)
  // Holes have no key: after `a[5] = 1` on an empty array, the keys are ["5"], although the length
  // is 6.
  if (Array.isArray(value)) return indexKeys(value)
  return isDataObject(value) ? Object.keys(value) : undefined
}

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { contains, type Value } from "#server/codemode/interpreter/value.ts"

/** Nothing that a script holds may ever contain itself, at any depth. */
export function rejectCircularInsertion(container: Value, value: Value, label: string, node: Node) {
  if (contains(value, (item) => item === container))
    throw new InterpreterRuntimeError(`${label} contains a circular value.`, node, "InvalidDataValue")
}

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { contains, type Value } from "#server/codemode/interpreter/value.ts"

/**
 * Throws if the value contains the container. Values of a script are never circular, so that they can always be copied.
 */
export function rejectCircularInsertion(container: Value, value: Value, label: string, node: Node) {
  if (contains(value, (item) => item === container))
    throw new InterpreterRuntimeError(`${label} contains a circular value.`, node, "InvalidDataValue")
}

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"

/** The error for a member that exists in JavaScript but not here. */
export const unavailable = (what: string, node: Node) =>
  new InterpreterRuntimeError(`${what} is not available in CodeMode.`, node)

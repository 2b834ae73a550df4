import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"

/** A member that JavaScript has and scripts have not. */
export const unavailable = (what: string, node: Node) =>
  new InterpreterRuntimeError(`${what} is not available in CodeMode.`, node)

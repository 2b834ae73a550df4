// Errors for what the interpreter doesn't support.

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"

const supportedSyntaxNote =
  "Code mode runs a subset of JavaScript: const, let, functions, arrow functions, if, switch, for, while, try, throw, " +
  "template literals, destructuring, spreading, optional chaining and await. There are no classes, generators, " +
  "labels, getters or imports."

/** The default message names the type of the node. */
export const unsupportedSyntax = (node: Node, message = `Syntax '${node.type}' is not supported in CodeMode.`) =>
  new InterpreterRuntimeError(message, node, "UnsupportedSyntax", [supportedSyntaxNote])

/** The error for a member that exists in JavaScript but not here. */
export const unavailable = (label: string, node: Node) =>
  new InterpreterRuntimeError(`${label} is not available in CodeMode.`, node)

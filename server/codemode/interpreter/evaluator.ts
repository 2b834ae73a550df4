// The interface through which the parts of the interpreter call each other. It avoids circular imports.

import type { Expression, PrivateIdentifier, SpreadElement, Statement, Super } from "acorn"
import type { ServerConnection } from "#server/codemode/interpreter/server-connection.ts"
import type { ToolCalls } from "#server/codemode/interpreter/tool-calls.ts"
import type { CodeModeFunction, Scope, Value } from "#server/codemode/interpreter/value.ts"

/**
 * All functions are synchronous, including callbacks of built-in functions. A script runs in its own thread, which
 * blocks while the script awaits a tool.
 */
export interface Evaluator {
  readonly evaluateExpression: (node: Expression | Super | PrivateIdentifier) => Value
  /** Evaluates the arguments in order, and expands spread elements. */
  readonly evaluateCallArguments: (nodes: readonly (Expression | SpreadElement)[]) => Value[]
  readonly invokeFunction: (callee: CodeModeFunction, args: readonly Value[]) => Value
}

/** The full interface, for statements and expressions. */
export interface Machine extends Evaluator {
  readonly evaluateStatement: (node: Statement) => Completion
  /** The innermost scope. Code that changes it has to restore it, even after an error. */
  scope: Scope
  /** The value of the last expression statement, which is the result of a script without a return statement. */
  lastValue: Value
  readonly calls: ToolCalls
  readonly server: ServerConnection
}

export type Completion = "none" | "break" | "continue" | ReturnCompletion

export class ReturnCompletion {
  readonly value: Value

  constructor(value: Value) {
    this.value = value
  }
}

// What the parts of the interpreter may ask of the whole. They know it only by this, as it knows all of them.

import type { Expression, PrivateIdentifier, SpreadElement, Statement, Super } from "acorn"
import type { Outside } from "#server/codemode/interpreter/outside.ts"
import type { ToolCalls } from "#server/codemode/interpreter/promise/calls.ts"
import type { CodeModeFunction, Scope, Value } from "#server/codemode/interpreter/value.ts"

/**
 * A script runs in a thread of its own, so everything here returns its result at once: where the script awaits a tool,
 * the thread stands still. That holds for callbacks of built-in functions as well.
 */
export interface Evaluator {
  readonly evaluateExpression: (node: Expression | Super | PrivateIdentifier) => Value
  /** In order, with spread elements expanded. */
  readonly evaluateCallArguments: (nodes: readonly (Expression | SpreadElement)[]) => Value[]
  readonly invokeFunction: (callee: CodeModeFunction, args: readonly Value[]) => Value
}

/** For the parts that are the language itself. */
export interface Machine extends Evaluator {
  readonly evaluateStatement: (node: Statement) => Completion
  /** The innermost scope. Whoever sets it puts the earlier one back, whatever happens. */
  scope: Scope
  /** Of the expression statement that ran last: the result of a script that returns nothing. */
  lastValue: Value
  readonly calls: ToolCalls
  readonly outside: Outside
}

export type Completion = "none" | "break" | "continue" | Returned

export class Returned {
  readonly value: Value

  constructor(value: Value) {
    this.value = value
  }
}

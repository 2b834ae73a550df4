// What the parts of the interpreter may ask of the whole. They know it only by this, as it knows all of them.

import { type Expression, type SpreadElement } from "acorn"
import { type CodeModeFunction, type Value } from "./value.ts"

/**
 * A script runs in a thread of its own, so everything here returns its result at once: where the script awaits a tool,
 * the thread stands still. That holds for callbacks of built-in functions as well.
 */
export interface Evaluator {
  readonly evaluateExpression: (node: Expression) => Value
  /** In order, with spread elements expanded. */
  readonly evaluateCallArguments: (nodes: ReadonlyArray<Expression | SpreadElement>) => Value[]
  readonly invokeFunction: (callee: CodeModeFunction, args: ReadonlyArray<Value>) => Value
}

// Runs a script with an interpreter for a subset of JavaScript. The script can reach only what the interpreter
// provides.

import type { Expression, PrivateIdentifier, Program, SpreadElement, Statement, Super } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { type Machine, Returned } from "#server/codemode/interpreter/evaluator.ts"
import { evaluateCallArguments } from "#server/codemode/interpreter/expression/call.ts"
import { evaluateExpression } from "#server/codemode/interpreter/expression/expression.ts"
import { makeInvoke } from "#server/codemode/interpreter/function.ts"
import { globalScope } from "#server/codemode/interpreter/global.ts"
import type { Outside } from "#server/codemode/interpreter/outside.ts"
import { ToolCalls } from "#server/codemode/interpreter/promise/calls.ts"
import { evaluateStatement, hoistFunctions } from "#server/codemode/interpreter/statement/statement.ts"
import { Scope, SandboxPromise, type Value } from "#server/codemode/interpreter/value.ts"

/** Used for one run only. */
export class Interpreter implements Machine {
  readonly outside: Outside
  readonly calls: ToolCalls
  readonly invokeFunction: Machine["invokeFunction"]
  scope = new Scope(globalScope())
  lastValue: Value = undefined

  constructor(outside: Outside, maxNesting?: number) {
    this.outside = outside
    this.calls = new ToolCalls(outside)
    this.invokeFunction = makeInvoke(this, maxNesting)
  }

  run({ body }: Program): Value {
    hoistFunctions(this, body)
    const result = this.#result(body as Statement[])
    const value = result instanceof SandboxPromise ? this.calls.settle(result, body.at(-1)!) : result
    this.calls.drain()
    return value
  }

  #result(statements: Statement[]) {
    for (const node of statements) {
      const completion = this.evaluateStatement(node)
      if (completion instanceof Returned) return completion.value
      if (completion !== "none")
        throw new InterpreterRuntimeError(`Unexpected '${completion}' outside of a loop.`, node)
    }
    return this.lastValue
  }

  evaluateStatement(node: Statement) {
    return evaluateStatement(this, node)
  }

  evaluateExpression(node: Expression | Super | PrivateIdentifier) {
    return evaluateExpression(this, node)
  }

  evaluateCallArguments(nodes: readonly (Expression | SpreadElement)[]) {
    return evaluateCallArguments(this, nodes)
  }
}

// Runs a script with an interpreter for a subset of JavaScript. The script can reach only what the interpreter
// provides.

import type { Expression, PrivateIdentifier, Program, SpreadElement, Statement, Super } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { type Machine, ReturnCompletion } from "#server/codemode/interpreter/evaluator.ts"
import { evaluateCallArguments } from "#server/codemode/interpreter/expression/call.ts"
import { evaluateExpression } from "#server/codemode/interpreter/expression/expression.ts"
import { makeInvoke } from "#server/codemode/interpreter/function.ts"
import type { ServerConnection } from "#server/codemode/interpreter/server-connection.ts"
import { evaluateStatement, hoistFunctions } from "#server/codemode/interpreter/statement.ts"
import { ToolCalls } from "#server/codemode/interpreter/tool-calls.ts"
import {
  CoercionFunction,
  coercionNames,
  ErrorConstructorReference,
  errorNames,
  GlobalNamespace,
  namespaceNames,
  PromiseNamespace,
  SandboxPromise,
  Scope,
  ToolReference,
  UriFunction,
  uriNames,
  type Value
} from "#server/codemode/interpreter/value.ts"

/** Used for one run only. */
export class Interpreter implements Machine {
  readonly server: ServerConnection
  readonly calls: ToolCalls
  readonly invokeFunction: Machine["invokeFunction"]
  /**
   * The script gets a child of the global scope, so `const Math = 3` declares a new name and
   * doesn't collide with the constant global. While the script runs, this field refers to the
   * scope of the code being evaluated.
   */
  scope = new Scope(globalScope())
  /**
   * The result of a script that ends without `return`: `1; const x = 2` gives 1.
   */
  lastValue: Value = undefined

  constructor(server: ServerConnection, maxNesting?: number) {
    this.server = server
    this.calls = new ToolCalls(server)
    // An undefined `maxNesting` selects the default limit. The depth counter lives in the returned
    // closure, so every call that this interpreter makes shares one count.
    this.invokeFunction = makeInvoke(this, maxNesting)
  }

  run({ body }: Program): Value {
    // Functions have to exist before the first statement, as in `return even(4); function even(n)
    // { ... }`.
    hoistFunctions(this, body)
    const result = this.#result(body as Statement[])
    // A script may return a promise without awaiting it. The last statement exists here, because
    // an empty body leaves the result undefined, which isn't a promise.
    const value = result instanceof SandboxPromise ? this.calls.waitForValue(result, body.at(-1)!) : result
    // Comes after the result is settled and before it is handed back, so calls that nobody awaited
    // are dealt with first; if this throws, the run has no value.
    this.calls.drain()
    return value
  }

  #result(statements: Statement[]) {
    for (const node of statements) {
      const completion = this.evaluateStatement(node)
      if (completion instanceof ReturnCompletion) return completion.value
      // A `break` or `continue` that no enclosing statement has consumed ends up here.
      if (completion !== "none")
        throw new InterpreterRuntimeError(`Unexpected '${completion}' outside of a loop.`, node)
    }
    return this.lastValue
  }

  /**
   * The evaluators are plain functions that take the machine and come back through these methods
   * for nested nodes, so they share one scope and one last value.
   */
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

/** Creates the scope with all global names. Scripts can't assign to them. */
function globalScope() {
  const scope = new Scope()
  const values: [string, Value][] = [
    ["tools", new ToolReference([])],
    ["Promise", new PromiseNamespace()],
    ["undefined", undefined],
    ["NaN", NaN],
    ["Infinity", Infinity],
    ...namespaceNames.map((name): [string, Value] => [name, new GlobalNamespace(name)]),
    ...coercionNames.map((name): [string, Value] => [name, new CoercionFunction(name)]),
    ...uriNames.map((name): [string, Value] => [name, new UriFunction(name)]),
    ...errorNames.map((name): [string, Value] => [name, new ErrorConstructorReference(name)])
  ]
  // Binding as constant affects assignment, not shadowing: an inner scope can still declare the
  // same name.
  for (const [name, value] of values) scope.bind(name, value, false)
  return scope
}

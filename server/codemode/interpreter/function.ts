// Functions that the script defines.

import type { Function as FunctionNode } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { type Machine, ReturnCompletion } from "#server/codemode/interpreter/evaluator.ts"
import { collectPatternNames, declarePattern } from "#server/codemode/interpreter/pattern.ts"
import { runInScope } from "#server/codemode/interpreter/scope.ts"
import { unsupportedSyntax } from "#server/codemode/interpreter/unsupported.ts"
import { CodeModeFunction, Scope, type Value } from "#server/codemode/interpreter/value.ts"

/**
 * Async functions are ordinary functions here: they run to their end, and return the value itself and not a promise.
 */
export function createFunction(scope: Scope, node: FunctionNode) {
  if (node.generator) throw unsupportedSyntax(node, "Generator functions are not supported in CodeMode.")
  return new CodeModeFunction(node.params, node.body, scope)
}

/** Normal recursion stays far below this, and the thread's stack has room for it. */
const MAX_NESTING = 500

const tooDeep = () => new InterpreterRuntimeError("Execution exceeded the maximum nesting depth.")

export function makeInvoke(machine: Machine, maxNesting = MAX_NESTING) {
  let depth = 0
  return (callee: CodeModeFunction, args: readonly Value[]): Value => {
    if (depth >= maxNesting) throw tooDeep()
    depth++
    try {
      return runInScope(machine, () => runBody(machine, callee, args), new Scope(callee.scope))
    } finally {
      depth--
    }
  }
}

function runBody(machine: Machine, { parameters, body }: CodeModeFunction, args: readonly Value[]) {
  bindParameters(machine, parameters, args)
  if (body.type !== "BlockStatement") return machine.evaluateExpression(body)
  const completion = machine.evaluateStatement(body)
  return completion instanceof ReturnCompletion ? completion.value : undefined
}

function bindParameters(machine: Machine, parameters: CodeModeFunction["parameters"], args: readonly Value[]) {
  // Parameters are declared first only if there are patterns or defaults, because a default can refer to a later
  // parameter.
  if (parameters.some(({ type }) => type !== "Identifier")) {
    for (const name of parameters.flatMap(collectPatternNames)) machine.scope.bind(name, undefined, true, false)
  }
  for (const [index, parameter] of parameters.entries()) {
    if (parameter.type === "RestElement")
      declarePattern(machine, parameter.argument, args.slice(index), true, parameter)
    else declarePattern(machine, parameter, args[index], true, parameter)
  }
}

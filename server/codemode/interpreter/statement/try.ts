import type { CatchClause, TryStatement } from "acorn"
import { caughtErrorValue } from "#server/codemode/interpreter/caught.ts"
import type { Completion, Machine } from "#server/codemode/interpreter/evaluator.ts"
import { declarePattern } from "#server/codemode/interpreter/pattern.ts"
import { inScope } from "#server/codemode/interpreter/scope.ts"

/** If a script is stopped from outside, its thread ends, and no catch or finally clause runs. */
export function evaluateTry(machine: Machine, { block, handler, finalizer }: TryStatement): Completion {
  const end = attempt(() => {
    try {
      return machine.evaluateStatement(block)
    } catch (failure) {
      if (!handler) throw failure
      return evaluateCatch(machine, handler, failure)
    }
  })
  const last = finalizer ? machine.evaluateStatement(finalizer) : "none"
  return last === "none" ? end() : last
}

/** Returns a function that returns the result, or throws the error. */
function attempt<Result>(work: () => Result) {
  try {
    const result = work()
    return () => result
  } catch (failure) {
    return () => {
      throw failure
    }
  }
}

const evaluateCatch = (machine: Machine, { param, body }: CatchClause, failure: unknown) =>
  inScope(machine, () => {
    if (param) declarePattern(machine, param, caughtErrorValue(failure), true, param)
    return machine.evaluateStatement(body)
  })

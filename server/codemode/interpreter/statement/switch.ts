/*
 * Runs a switch statement in two steps: it first finds the clause to start from, then runs the
 * statements from there to the end or to the first completion that isn't "none". The discriminant
 * and the tests must be free of references such as functions or promises, which dataOf checks
 * after evaluating each.
 */
import type { Expression, Node, SwitchStatement } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import type { Completion, Machine } from "#server/codemode/interpreter/evaluator.ts"
import { inScope } from "#server/codemode/interpreter/scope.ts"
import { containsOpaqueReference } from "#server/codemode/interpreter/value.ts"

export const evaluateSwitch = (machine: Machine, node: SwitchStatement): Completion =>
  inScope(machine, () => {
    const { cases } = node
    const discriminant = dataOf(machine, node.discriminant, "Switch discriminants", node)
    const matching = cases.findIndex(
      ({ test }) => test && dataOf(machine, test, "Switch case values", test) === discriminant
    )
    // Index -1 means that no test matched. The search for a clause without a test then finds the
    // default, or gives -1 again, and the switch does nothing.
    const start = matching === -1 ? cases.findIndex(({ test }) => !test) : matching
    if (start === -1) return "none"

    for (const statement of cases.slice(start).flatMap(({ consequent }) => consequent)) {
      const completion = machine.evaluateStatement(statement)
      // The break is used up by the switch, so statements after it continue normally. Other
      // completions are passed on.
      if (completion !== "none") return completion === "break" ? "none" : completion
    }
    return "none"
  })

function dataOf(machine: Machine, expression: Expression, what: string, node: Node) {
  const value = machine.evaluateExpression(expression)
  if (!containsOpaqueReference(value)) return value
  throw new InterpreterRuntimeError(`${what} must be data values in CodeMode.`, node, "InvalidDataValue")
}

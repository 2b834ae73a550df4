// The `new` operator. Scripts can create values of a fixed set of types, and define no classes.

import type { NewExpression } from "acorn"
import { coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import { constructDate } from "#server/codemode/interpreter/builtin/date.ts"
import { constructMap, constructSet } from "#server/codemode/interpreter/builtin/map.ts"
import { constructRegExp } from "#server/codemode/interpreter/builtin/regexp.ts"
import { constructURLSearchParams } from "#server/codemode/interpreter/builtin/search-params.ts"
import { constructURL } from "#server/codemode/interpreter/builtin/url.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { unsupportedSyntax } from "#server/codemode/interpreter/unsupported.ts"
import { createErrorValue, errorNames, type Value } from "#server/codemode/interpreter/value.ts"

/**
 * A `Map` finds only the names listed here, whereas a plain object would also find inherited ones
 * such as "constructor". `Map`, `Set` and `URLSearchParams` use just their first argument, the
 * others receive all of them.
 */
const valueConstructors = new Map<string, (args: Value[], node: NewExpression) => Value>([
  ["Date", constructDate],
  ["RegExp", constructRegExp],
  ["URL", constructURL],
  ["Map", ([source], node) => constructMap(source, node)],
  ["Set", ([source], node) => constructSet(source, node)],
  ["URLSearchParams", ([source], node) => constructURLSearchParams(source, node)]
])

/**
 * Chooses the type by the name written after `new` and doesn't evaluate that expression. Anything
 * but a simple name, such as `new tools.t.echo()`, is refused.
 */
export function evaluateNewExpression(evaluator: Evaluator, node: NewExpression): Value {
  const { callee } = node
  if (callee.type !== "Identifier") throw unsupportedSyntax(node)
  if (callee.name === "Promise") {
    throw unsupportedSyntax(
      node,
      "new Promise(...) is not supported in CodeMode; tool calls already return promises - call the tool and await the result."
    )
  }
  const errorName = errorNames.find((name) => name === callee.name)
  if (errorName !== undefined) {
    // Only the first argument is evaluated. In `new Error('y', missing())` the second one is
    // skipped, so the call to `missing` doesn't happen.
    const [message] = node.arguments
    if (message?.type === "SpreadElement") throw unsupportedSyntax(message)
    return constructError(errorName, message && evaluator.evaluateExpression(message))
  }
  const construct = valueConstructors.get(callee.name)
  // Thrown before the arguments are evaluated, so a refused constructor causes no side effects
  // through them.
  if (construct === undefined) throw unsupportedSyntax(node)
  return construct(evaluator.evaluateCallArguments(node.arguments), node)
}

/**
 * Undefined gives an empty message, but null is converted and gives "null". The number 42 becomes
 * "42".
 */
export const constructError = (name: string, message: Value) =>
  createErrorValue(name, message === undefined ? "" : coerceToString(message))

// Helpers of built-in functions for callbacks and iterable arguments.

import type { Node, SpreadElement } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { invokeCoercion, invokeUriFunction } from "#server/codemode/interpreter/builtin/coercion.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { checkItemCount } from "#server/codemode/interpreter/size.ts"
import {
  CodeModeFunction,
  CoercionFunction,
  SandboxMap,
  SandboxSet,
  SandboxURLSearchParams,
  UriFunction,
  type Value
} from "#server/codemode/interpreter/value.ts"

/** Checks the callback once, and returns a function that calls it. */
export function applyCollectionCallback(
  evaluator: Evaluator,
  callback: Value,
  label: string,
  node: Node
): (args: Value[]) => Value {
  if (callback instanceof CodeModeFunction) return (args) => evaluator.invokeFunction(callback, args)
  if (callback instanceof CoercionFunction) return (args) => invokeCoercion(callback, args, node)
  if (callback instanceof UriFunction) return (args) => invokeUriFunction(callback, args, node)
  throw new InterpreterRuntimeError(`${label} expects a function callback.`, node)
}

/** Returns the items that spreading the value would give, or undefined if it isn't iterable. */
export function spreadItems(value: Value): Value[] | undefined {
  if (Array.isArray(value)) return Array.from(value)
  if (typeof value === "string") return charactersOf(value)
  if (value instanceof SandboxMap) return Array.from(value.map, (entry) => [...entry])
  if (value instanceof SandboxSet) return Array.from(value.set)
  if (value instanceof SandboxURLSearchParams) return Array.from(value.params)
  return undefined
}

/** Splits by code points, so a character outside of the basic plane is one item. */
function charactersOf(text: string) {
  checkItemCount(text.length, "The list of characters")
  return Array.from(text)
}

export function appendSpread(items: Value[], evaluator: Evaluator, node: SpreadElement, requires: string) {
  const added = spreadItems(evaluator.evaluateExpression(node.argument))
  if (!added) throw new InterpreterRuntimeError(`${requires} an array, string, Map, or Set in CodeMode.`, node)
  checkItemCount(items.length + added.length, "The spread list", node)
  for (const item of added) items.push(item)
}

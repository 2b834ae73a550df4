// The array methods that call a function for each item.

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { unavailable } from "#server/codemode/interpreter/builtin/refusal.ts"
import { applyCollectionCallback } from "#server/codemode/interpreter/callback.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { checkItemCount } from "#server/codemode/interpreter/size.ts"
import type { Value } from "#server/codemode/interpreter/value.ts"

/**
 * Handles the array methods that take a function, and refuses the names it doesn't know. The
 * callback is prepared before the name is looked at.
 */
export function invokeCallbackMethod(
  evaluator: Evaluator,
  array: Value[],
  name: string,
  args: Value[],
  node: Node
): Value {
  const callback = applyCollectionCallback(evaluator, args[0], `Array.${name}`, node)
  // The loop runs over a copy, and the callback receives another one, so that changes by the callback don't affect the
  // loop.
  const items = Array.from(array)
  // `Array.from` turns holes into undefined items, so the callback runs for them too. All calls
  // share this one snapshot: what one call pushes to it, the next one sees.
  const snapshot = Array.from(array)
  const visit = (item: Value, index: number) => callback([item, index, snapshot])

  switch (name) {
    case "map":
      return items.map(visit)
    case "flatMap":
      return flatMap(items, visit, node)
    case "filter":
      return items.filter(visit)
    case "find":
      return items.find(visit)
    case "findIndex":
      return items.findIndex(visit)
    case "findLast":
      return items.findLast(visit)
    case "findLastIndex":
      return items.findLastIndex(visit)
    case "some":
      return items.some(visit)
    case "every":
      return items.every(visit)
    case "forEach":
      return items.forEach(visit) as undefined
    case "reduce":
    case "reduceRight": {
      // Counts the arguments instead of looking at the value, because an explicit `undefined` is a
      // valid initial value: `[1].reduce(f, undefined)` calls `f(undefined, 1)`.
      if (items.length === 0 && args.length < 2)
        throw new InterpreterRuntimeError(`Array.${name} of an empty array with no initial value.`, node)
      // Drops the array that the native method passes, which is `items`, and hands out the
      // snapshot instead.
      const step = (result: Value, item: Value, index: number) => callback([result, item, index, snapshot])
      return args.length < 2 ? items[name](step) : items[name](step, args[1])
    }
    default:
      throw unavailable(`Array method '${name}'`, node)
  }
}

/**
 * Flattens one level: for 1 and 2, `(n) => [n, [n]]` gives `[1, [1], 2, [2]]`. The size is checked
 * before the items of each step are added, so a growing result stops early.
 */
function flatMap(items: Value[], visit: (item: Value, index: number) => Value, node: Node) {
  const result: Value[] = []
  for (const [index, item] of items.entries()) {
    const value = visit(item, index)
    const added = Array.isArray(value) ? value : [value]
    checkItemCount(result.length + added.length, "Array.flatMap result", node)
    for (const one of added) result.push(one)
  }
  return result
}

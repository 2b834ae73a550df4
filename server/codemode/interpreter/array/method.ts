// The methods of arrays. Unlike in JavaScript, `sort` and `reverse` return a new array and don't change the old one.

import type { Node } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { invokeCallbackMethod } from "#server/codemode/interpreter/array/callback.ts"
import { sortArray } from "#server/codemode/interpreter/array/sort.ts"
import { itemText } from "#server/codemode/interpreter/builtin/coercion.ts"
import { rejectCircularInsertion } from "#server/codemode/interpreter/circular.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { checkItemCount, joinTexts } from "#server/codemode/interpreter/size.ts"
import type { Value } from "#server/codemode/interpreter/value.ts"

/**
 * Dispatches a method call by name. Arguments are checked here and then given to the native method
 * where its behavior fits. Names without a case go on to `invokeCallbackMethod`, which throws if
 * it doesn't know them either.
 */
export function invokeArrayMethod(
  evaluator: Evaluator,
  array: Value[],
  name: string,
  args: Value[],
  node: Node
): Value {
  // Doesn't convert: `slice('1')` throws. `undefined` passes through, so that each case can choose
  // its own default, and so do NaN and fractions.
  const number = (index: number, label: string) => {
    const value = args[index]
    if (value === undefined || typeof value === "number") return value
    throw new InterpreterRuntimeError(`Array.${name} expects ${label} to be a number.`, node)
  }

  switch (name) {
    case "join":
      return join(array, args, node)
    case "includes": {
      // Checks the number of arguments, so `includes()` throws but `includes(undefined)` searches
      // for undefined.
      if (args.length === 1 || args.length === 2) return array.includes(args[0], number(1, "start index"))
      throw new InterpreterRuntimeError("Array.includes expects a value and optional start index.", node)
    }
    case "indexOf":
      return array.indexOf(args[0], number(1, "start index"))
    case "lastIndexOf":
      // The default must be explicit. The native method would read a passed `undefined` as 0, and
      // `[1, 2, 1].lastIndexOf(1)` would give 0 instead of 2.
      return array.lastIndexOf(args[0], number(1, "start index") ?? array.length - 1)
    case "at":
      return array.at(number(0, "index") ?? 0)
    case "slice":
      return array.slice(number(0, "start"), number(1, "end"))
    case "concat":
      // Computes the size before the new array is built. `[1].concat([2], 3)` counts 1 + 1 + 1 =
      // 3.
      checkItemCount(
        args.reduce<number>((sum, item) => sum + (Array.isArray(item) ? item.length : 1), array.length),
        "Array.concat result",
        node
      )
      return array.concat(...args)
    case "flat":
      return flatten(array, number(0, "depth") ?? 1, node)
    case "reverse":
    case "toReversed":
      return array.toReversed()
    case "sort":
    case "toSorted":
      return sortArray(evaluator, array, args[0], node)
    case "with": {
      // `|| 0` turns NaN into 0.
      const index = Math.trunc(number(0, "index") ?? 0) || 0
      // A negative index counts from the end: -1 in an array of two items becomes 1. An index of
      // -3 becomes -1 and is refused below.
      const position = index < 0 ? index + array.length : index
      if (position >= 0 && position < array.length) return array.with(position, args[1])
      throw new InterpreterRuntimeError("Array.with index is out of range.", node)
    }
    case "push":
    case "unshift": {
      // Runs before the array changes, so a refused call leaves it as it was.
      const items = inserted(array, args, name, node)
      if (name === "unshift") array.splice(0, 0, ...items)
      else for (const item of items) array.push(item)
      return array.length
    }
    case "pop":
      return array.pop()
    case "shift":
      return array.shift()
    case "splice": {
      // No argument removes nothing, whereas `splice(undefined)` starts at 0 and removes
      // everything. The number of arguments therefore has to be checked before the defaults apply.
      if (args.length === 0) return []
      const start = number(0, "start") ?? 0
      if (args.length === 1) return array.splice(start)
      const count = number(1, "delete count") ?? 0
      return array.splice(start, count, ...inserted(array, args.slice(2), name, node))
    }
    case "fill": {
      const [start, end] = [number(1, "start"), number(2, "end")]
      // Without arguments the slice is empty, and its first item is `undefined`, which then fills
      // the array.
      return array.fill(inserted(array, args.slice(0, 1), name, node)[0], start, end)
    }
    case "copyWithin":
      return array.copyWithin(number(0, "target index") ?? 0, number(1, "start") ?? 0, number(2, "end"))
    case "keys":
      // Scripts get arrays from `keys`, `values` and `entries`, not iterators.
      return Array.from(array.keys())
    case "values":
      return Array.from(array)
    case "entries":
      return Array.from(array, (item, index) => [index, item])
    default:
      return invokeCallbackMethod(evaluator, array, name, args, node)
  }
}

function join(array: Value[], args: Value[], node: Node) {
  const [separator = ","] = args
  // An explicit `undefined` is refused although it would select the default separator, because the
  // argument itself must be a string if there is one.
  if (args.length > 1 || (args.length === 1 && typeof args[0] !== "string") || typeof separator !== "string")
    throw new InterpreterRuntimeError("Array.join expects zero arguments or one string separator.", node)
  const items = boundedData(array, "Array.join input")
  // `Array.from` also visits holes, which a `map` would skip.
  return joinTexts(Array.from(items, itemText), separator, "Array.join result", node)
}

function flatten(array: Value[], depth: number, node: Node) {
  const result: Value[] = []
  const add = (items: Value[], depth: number) => {
    // `forEach` skips holes.
    items.forEach((item) => {
      // Each level uses up one of `depth`. With 1, `[1, [2, [3]]]` gives `[1, 2, [3]]`, since the
      // inner call gets 0. `Infinity` stays `Infinity` and opens all levels.
      if (Array.isArray(item) && depth >= 1) return add(item, depth - 1)
      checkItemCount(result.length, "Array.flat result", node)
      result.push(item)
    })
  }
  add(array, depth)
  return result
}

/** Checks items before they are inserted, and returns them. */
function inserted(array: Value[], items: Value[], name: string, node: Node) {
  // Both checks throw before the caller touches the array. The sum is an upper bound for `splice`
  // and `fill`, which may also remove or overwrite items.
  for (const item of items) rejectCircularInsertion(array, item, `Array.${name} result`, node)
  checkItemCount(array.length + items.length, `Array.${name} result`, node)
  return items
}

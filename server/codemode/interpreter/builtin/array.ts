// The methods of arrays. Unlike in JavaScript, `sort` and `reverse` return a new array and don't change the old one.

import type { Node } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { coerceToNumber, coerceToString, itemText } from "#server/codemode/interpreter/builtin/coercion.ts"
import { applyCollectionCallback, spreadItems } from "#server/codemode/interpreter/callback.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { checkItemCount, joinTexts } from "#server/codemode/interpreter/size.ts"
import { unavailable, unsupportedSyntax } from "#server/codemode/interpreter/unsupported.ts"
import {
  CodeModeFunction,
  isDataObject,
  isSandboxValue,
  rejectCircularInsertion,
  type Value
} from "#server/codemode/interpreter/value.ts"

/**
 * Entry point for method calls on a script's array. `push`, `unshift`, `pop`, `shift`, `splice`,
 * `fill` and `copyWithin` change the array that the script holds; the other cases here leave it
 * alone and return a new value. Whatever has no case is tried as a callback method.
 */
export function invokeArrayMethod(
  evaluator: Evaluator,
  array: Value[],
  name: string,
  args: Value[],
  node: Node
): Value {
  // Returns `undefined` for a missing argument instead of a default, because the defaults differ:
  // 1 for the depth of `flat`, the last index for `lastIndexOf`, and the native one for the end of
  // `slice`.
  const numberArgument = (index: number, label: string) => {
    const value = args[index]
    if (value === undefined || typeof value === "number") return value
    throw new InterpreterRuntimeError(`Array.${name} expects ${label} to be a number.`, node)
  }

  switch (name) {
    case "join":
      return join(array, args, node)
    case "includes": {
      // `includes` finds NaN and `indexOf` doesn't, as in JavaScript, since both are left to the
      // native methods.
      if (args.length === 1 || args.length === 2) return array.includes(args[0], numberArgument(1, "start index"))
      throw new InterpreterRuntimeError("Array.includes expects a value and optional start index.", node)
    }
    case "indexOf":
      return array.indexOf(args[0], numberArgument(1, "start index"))
    case "lastIndexOf":
      // Leaving the argument out and passing `undefined` differ for the native method: the latter
      // means index 0. Hence the last index is filled in here.
      return array.lastIndexOf(args[0], numberArgument(1, "start index") ?? array.length - 1)
    case "at":
      return array.at(numberArgument(0, "index") ?? 0)
    case "slice":
      return array.slice(numberArgument(0, "start"), numberArgument(1, "end"))
    case "concat":
      // Counts as the native `concat` does: an array argument adds its items, anything else adds
      // one. The check has to come first, as the result would otherwise already exist in full.
      checkItemCount(
        args.reduce<number>((sum, item) => sum + (Array.isArray(item) ? item.length : 1), array.length),
        "Array.concat result",
        node
      )
      return array.concat(...args)
    case "flat":
      return flatten(array, numberArgument(0, "depth") ?? 1, node)
    case "reverse":
    case "toReversed":
      return array.toReversed()
    case "sort":
    case "toSorted":
      return sortArray(evaluator, array, args[0], node)
    case "with": {
      // Fractions are cut off, so 1.7 means 1, and NaN becomes 0.
      const index = Math.trunc(numberArgument(0, "index") ?? 0) || 0
      const position = index < 0 ? index + array.length : index
      // The range is checked here so that the script gets an error with the position of the call
      // instead of a native RangeError.
      if (position >= 0 && position < array.length) return array.with(position, args[1])
      throw new InterpreterRuntimeError("Array.with index is out of range.", node)
    }
    case "push":
    case "unshift": {
      // Checks all arguments before the first one is inserted, so a call either inserts everything
      // or throws with the array unchanged.
      const items = checkInserted(array, args, name, node)
      if (name === "unshift") array.splice(0, 0, ...items)
      else for (const item of items) array.push(item)
      // The length after the insertion: `unshift(8, 9)` on `[7, 1]` gives `[8, 9, 7, 1]` and
      // returns 4.
      return array.length
    }
    case "pop":
      return array.pop()
    case "shift":
      return array.shift()
    case "splice": {
      // Has to precede the default for `start`. Otherwise `splice()` would look like `splice(0)`
      // and empty the array.
      if (args.length === 0) return []
      const start = numberArgument(0, "start") ?? 0
      if (args.length === 1) return array.splice(start)
      // Reached only with two or more arguments, so a count of `undefined` removes nothing,
      // whereas a call without a count removes everything from `start`.
      const count = numberArgument(1, "delete count") ?? 0
      return array.splice(start, count, ...checkInserted(array, args.slice(2), name, node))
    }
    case "fill": {
      const start = numberArgument(1, "start")
      const end = numberArgument(2, "end")
      // Only the first argument is inserted, so only that one is checked. The same value, not a
      // copy, goes to each position.
      return array.fill(checkInserted(array, args.slice(0, 1), name, node)[0], start, end)
    }
    case "copyWithin":
      return array.copyWithin(
        numberArgument(0, "target index") ?? 0,
        numberArgument(1, "start") ?? 0,
        numberArgument(2, "end")
      )
    case "keys":
      // Arrays take the place of iterators here, and `Array.from([1, 2].entries())` still gives
      // `[[0, 1], [1, 2]]`.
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
  // `join()` uses the comma, but `join(undefined)` throws: the second condition looks at the
  // argument, not at the default that replaced it.
  if (args.length > 1 || (args.length === 1 && typeof args[0] !== "string") || typeof separator !== "string")
    throw new InterpreterRuntimeError("Array.join expects zero arguments or one string separator.", node)
  // Limits the input before any text is made; `joinTexts` gets its own label for the result.
  const items = boundedData(array, "Array.join input")
  // null and undefined items become empty text: `[null, undefined, 1].join('-')` is "--1".
  return joinTexts(Array.from(items, itemText), separator, "Array.join result", node)
}

function flatten(array: Value[], depth: number, node: Node) {
  const result: Value[] = []
  const add = (items: Value[], depth: number) => {
    // `forEach` skips holes.
    items.forEach((item) => {
      // A depth below 1 or NaN opens no array, which leaves a copy without holes.
      if (Array.isArray(item) && depth >= 1) return add(item, depth - 1)
      // Checked at each item, because the final size isn't known before the nested arrays are
      // visited.
      checkItemCount(result.length, "Array.flat result", node)
      result.push(item)
    })
  }
  add(array, depth)
  return result
}

/** Checks items before they are inserted, and returns them. */
function checkInserted(array: Value[], items: Value[], name: string, node: Node) {
  // Compares each new item with the array it goes into, since a script could otherwise build a
  // structure that contains itself.
  for (const item of items) rejectCircularInsertion(array, item, `Array.${name} result`, node)
  checkItemCount(array.length + items.length, `Array.${name} result`, node)
  return items
}

/** The methods that call a function for each item. */
function invokeCallbackMethod(evaluator: Evaluator, array: Value[], name: string, args: Value[], node: Node): Value {
  const callback = applyCollectionCallback(evaluator, args[0], `Array.${name}`, node)
  // The loop runs over a copy, and the callback receives another one, so that changes by the callback don't affect the
  // loop.
  const items = Array.from(array)
  // The script can change this copy through the third parameter without affecting the loop or its
  // own array.
  const snapshot = Array.from(array)
  // Passes three arguments, which builtins notice as well: in `['1', '2', '3'].map(parseInt)` the
  // index arrives as the radix, so the result is 1, NaN, NaN.
  const visit = (item: Value, index: number) => callback([item, index, snapshot])

  switch (name) {
    case "map":
      return items.map(visit)
    case "flatMap":
      return flatMap(items, visit, node)
    case "filter":
      // Any truthy result keeps the item. A tool call that isn't awaited counts as truthy, even if
      // the tool would answer `false`.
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
      // Stops at the first truthy result, so later items never reach the callback; `every` stops
      // at the first falsy one.
      return items.some(visit)
    case "every":
      return items.every(visit)
    case "forEach":
      return items.forEach(visit) as undefined
    case "reduce":
    case "reduceRight": {
      if (items.length === 0 && args.length < 2)
        throw new InterpreterRuntimeError(`Array.${name} of an empty array with no initial value.`, node)
      const step = (result: Value, item: Value, index: number) => callback([result, item, index, snapshot])
      // The two calls can't be merged by passing `args[1]` each time: the native method would take
      // `undefined` as the initial value and no longer start with the first item.
      return args.length < 2 ? items[name](step) : items[name](step, args[1])
    }
    default:
      throw unavailable(`Array method '${name}'`, node)
  }
}

function flatMap(items: Value[], visit: (item: Value, index: number) => Value, node: Node) {
  const result: Value[] = []
  for (const [index, item] of items.entries()) {
    const value = visit(item, index)
    // Only an array is opened, and only its outer level. Any other value counts as one item.
    const added = Array.isArray(value) ? value : [value]
    checkItemCount(result.length + added.length, "Array.flatMap result", node)
    for (const one of added) result.push(one)
  }
  return result
}

/** Returns a new array. As in JavaScript, undefined items come last and are not passed to the comparator. */
function sortArray(evaluator: Evaluator, array: Value[], comparator: Value, node: Node): Value[] {
  // `sort(Number)` is refused, since a builtin is no `CodeModeFunction`, and so is `sort(null)`.
  if (comparator !== undefined && !(comparator instanceof CodeModeFunction))
    throw new InterpreterRuntimeError("Array.sort expects an arrow function comparator.", node)
  // Removing undefined items first keeps them from the comparator, which would often fail on them
  // or return NaN.
  const items = array.filter((item) => item !== undefined)
  const sorted = comparator
    ? mergeSort(items, (one, other) => coerceToNumber(evaluator.invokeFunction(comparator, [one, other])) > 0)
    : sortByText(items)
  // Restores the old length: `[3, undefined, 1]` has one item more than `items`, so one undefined
  // follows 1 and 3.
  return [...sorted, ...Array.from({ length: array.length - items.length }, () => undefined)]
}

const sortByText = (items: Value[]) =>
  items
    .map((item) => ({ item, text: coerceToString(item) }))
    .sort((one, other) => (one.text < other.text ? -1 : Number(one.text > other.text)))
    .map(({ item }) => item)

/** Own implementation, because scripts can observe which pairs the comparator receives, and in which order. */
function mergeSort(items: Value[], isAfter: (one: Value, other: Value) => boolean): Value[] {
  if (items.length < 2) return items
  // With an odd number the right half is larger: three items split into one and two. Changing this
  // would change the pairs that a comparator sees.
  const middle = Math.floor(items.length / 2)
  const left = mergeSort(items.slice(0, middle), isAfter)
  const right = mergeSort(items.slice(middle), isAfter)
  const merged: Value[] = []
  let [i, j] = [0, 0]
  // Only a result above 0 takes the right item. That is why `(a, b) => a > b` works too: `true`
  // counts as 1 and `false` as 0.
  while (i < left.length && j < right.length) merged.push(isAfter(left[i], right[j]) ? right[j++] : left[i++])
  // One side is used up by now, so only one of the slices has items, and these are already sorted.
  return merged.concat(left.slice(i), right.slice(j))
}

/** `Array.isArray`, `Array.of` and `Array.from`. */
export function invokeArrayStatic(name: string, args: Value[], node: Node): Value {
  switch (name) {
    case "isArray":
      return Array.isArray(args[0])
    case "of":
      return args
    case "from":
      return arrayFrom(args, node)
    default:
      throw unavailable(`Array.${name}`, node)
  }
}

function arrayFrom(args: Value[], node: Node) {
  if (args.length > 1) {
    throw unsupportedSyntax(
      node,
      "Array.from(...) does not support a map function in CodeMode; call .map() on the result instead."
    )
  }
  // Plain data passes through `boundedData` before its items are read, while sandbox values are
  // handed to `spreadItems` directly.
  const source = isSandboxValue(args[0]) ? args[0] : boundedData(args[0], "Array.from input")
  const items = spreadItems(source)
  // Text is split by characters, not by UTF-16 units, so a surrogate pair stays one item.
  if (items) return items
  if (isDataObject(source) && typeof source["length"] === "number") {
    // A length such as 4294967295 costs the script nothing to write, so it is refused before any
    // item is created.
    checkItemCount(source["length"], "Array.from result", node)
    return Array.from({ length: source["length"] }, (_, index) => source[index])
  }
  throw new InterpreterRuntimeError("Array.from expects an array, string, Map, Set, or array-like value.", node)
}

/*
 * Sorts the items of a script's array into a new array. The undefined items are set aside, the
 * others are ordered by the script's comparator or, without one, by their text, and the undefined
 * ones are added again at the end. Each comparison with a comparator runs script code through the
 * evaluator.
 */
import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { coerceToNumber, coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { CodeModeFunction, type Value } from "#server/codemode/interpreter/value.ts"

/** Returns a new array. As in JavaScript, undefined items come last and are not passed to the comparator. */
export function sortArray(evaluator: Evaluator, array: Value[], comparator: Value, node: Node): Value[] {
  if (comparator !== undefined && !(comparator instanceof CodeModeFunction))
    throw new InterpreterRuntimeError("Array.sort expects an arrow function comparator.", node)
  const items = array.filter((item) => item !== undefined)
  const sorted = comparator
    ? mergeSort(items, (one, other) => coerceToNumber(evaluator.invokeFunction(comparator, [one, other])) > 0)
    : sortByText(items)
  // `filter` also skips holes, so the difference counts them too, and they come back as undefined
  // items.
  return [...sorted, ...Array.from({ length: array.length - items.length }, () => undefined)]
}

/**
 * Converts each item once, not once per comparison. The order is that of text: 10, 9, 1 becomes 1,
 * 10, 9.
 */
const sortByText = (items: Value[]) =>
  items
    .map((item) => ({ item, text: coerceToString(item) }))
    .sort((one, other) => (one.text < other.text ? -1 : Number(one.text > other.text)))
    .map(({ item }) => item)

/** Own implementation, because scripts can observe which pairs the comparator receives, and in which order. */
function mergeSort(items: Value[], isAfter: (one: Value, other: Value) => boolean): Value[] {
  if (items.length < 2) return items
  const middle = Math.floor(items.length / 2)
  const left = mergeSort(items.slice(0, middle), isAfter)
  const right = mergeSort(items.slice(middle), isAfter)
  const merged: Value[] = []
  let [i, j] = [0, 0]
  // Takes the left item unless it is strictly after the right one. Equal items, and a comparator
  // that returns NaN, therefore keep the old order.
  while (i < left.length && j < right.length) merged.push(isAfter(left[i], right[j]) ? right[j++] : left[i++])
  return merged.concat(left.slice(i), right.slice(j))
}

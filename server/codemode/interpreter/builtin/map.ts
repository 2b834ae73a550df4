// `Map` and `Set`. Methods that return an iterator in JavaScript return an array here.

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { applyCollectionCallback } from "#server/codemode/interpreter/callback.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { checkItemCount } from "#server/codemode/interpreter/size.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import { SandboxMap, SandboxSet, type Value } from "#server/codemode/interpreter/value.ts"

export function constructMap(source: Value, node: Node) {
  // Null counts as no argument, as in JavaScript.
  if (source === undefined || source === null) return new SandboxMap()
  if (source instanceof SandboxMap) return new SandboxMap(source.map)
  if (!Array.isArray(source)) {
    throw new InterpreterRuntimeError(
      "new Map(...) expects an array of [key, value] pairs, a Map, or no argument.",
      node
    )
  }
  const entries = source.map((entry): [Value, Value] => {
    // Takes the first two items of each entry. A missing value becomes undefined, and further
    // items are ignored.
    if (Array.isArray(entry)) return [entry[0], entry[1]]
    throw new InterpreterRuntimeError("new Map(...) expects [key, value] pairs.", node)
  })
  return new SandboxMap(entries)
}

export function constructSet(source: Value, node: Node) {
  if (source === undefined || source === null) return new SandboxSet()
  if (source instanceof SandboxSet) return new SandboxSet(source.set)
  if (Array.isArray(source) || typeof source === "string") {
    // Counts the items before duplicates are removed, so `[1, 1]` counts as two although the set
    // will hold one. For a string this is its length, which is never less than the number of
    // characters that the set receives.
    checkItemCount(source.length, "Set", node)
    return new SandboxSet(source)
  }
  throw new InterpreterRuntimeError("new Set(...) expects an array, Set, string, or no argument.", node)
}

/**
 * The parameters are named for `get` and `set`. For `forEach`, `key` holds the callback.
 */
export function invokeMapMethod(
  evaluator: Evaluator,
  receiver: SandboxMap,
  name: string,
  [key, value]: Value[],
  node: Node
): Value {
  const { map } = receiver
  switch (name) {
    case "get":
      return map.get(key)
    case "has":
      return map.has(key)
    case "set":
      // Checked before the change, so a map that has reached the limit stays as it was.
      checkItemCount(map.size + 1, "Map", node)
      map.set(key, value)
      // Returns the wrapper and not the inner map, so that scripts can chain calls and get the
      // same object back.
      return receiver
    case "delete":
      return map.delete(key)
    case "clear":
      map.clear()
      return undefined
    case "keys":
      // The array is a snapshot: later changes to the map don't show up in it. It also has array
      // methods, so `m.keys().map(String)` works directly.
      return [...map.keys()]
    case "values":
      return [...map.values()]
    case "entries":
      return [...map]
    case "forEach": {
      // The callback is checked first, so a wrong argument fails even if the map is empty.
      const visit = applyCollectionCallback(evaluator, key, "Map.forEach", node)
      // Copied, because the callback may change the collection.
      const entries = [...map]
      // Visits the entries that existed at the start. Those added by the callback are left out,
      // and those it deletes are still visited. The callback gets the value before the key.
      for (const [key, value] of entries) visit([value, key, receiver])
      return undefined
    }
    default:
      throw unavailable(`Map method '${name}'`, node)
  }
}

export function invokeSetMethod(
  evaluator: Evaluator,
  receiver: SandboxSet,
  name: string,
  [value]: Value[],
  node: Node
): Value {
  const { set } = receiver
  switch (name) {
    case "has":
      return set.has(value)
    case "add":
      checkItemCount(set.size + 1, "Set", node)
      set.add(value)
      return receiver
    case "delete":
      return set.delete(value)
    case "clear":
      set.clear()
      return undefined
    case "keys":
    case "values":
      // The items of a set serve as both its keys and its values, so both methods return the same
      // list.
      return [...set]
    case "entries":
      // Each item is paired with itself: a set with only 5 gives `[[5, 5]]`.
      return [...set.entries()]
    case "forEach": {
      const visit = applyCollectionCallback(evaluator, value, "Set.forEach", node)
      // Copied for the same reason as in `Map.forEach`: a callback that adds an item on each visit
      // would otherwise never finish.
      const items = [...set]
      // Passes the item twice, so that the callback has the same parameters as one for a map.
      for (const item of items) visit([item, item, receiver])
      return undefined
    }
    default:
      throw unavailable(`Set method '${name}'`, node)
  }
}

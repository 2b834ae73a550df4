// The static methods of `Object`. They accept only data. Unlike in JavaScript, `assign` returns a new object.

import type { Node } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError, isBlockedMember } from "#server/codemode/diagnostic.ts"
import { coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import { checkKeyCount } from "#server/codemode/interpreter/size.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import {
  type DataObject,
  isDataObject,
  isSandboxValue,
  newObject,
  SandboxMap,
  SandboxURLSearchParams,
  type Value
} from "#server/codemode/interpreter/value.ts"

export function invokeObjectMethod(name: string, args: Value[], node: Node): Value {
  const [value, key] = args
  switch (name) {
    case "keys":
      // Arrays are accepted here, but not by `values` and `entries`, which go through `membersOf`.
      return keysOf(boundedData(value, "Object.keys input"), node)
    case "values":
      return Object.values(membersOf(value, name, node))
    case "entries":
      return Object.entries(membersOf(value, name, node))
    case "hasOwn":
      // Doesn't check the members, because loops may call this for every item.
      return Object.hasOwn(isDataObject(value) ? value : membersOf(value, name, node), coerceToString(key))
    case "assign":
      return assign(args, node)
    case "fromEntries":
      return fromEntries(value, node)
    default:
      throw unavailable(`Object.${name}`, node)
  }
}

function keysOf(value: Value, node: Node) {
  // Maps, dates and other sandbox values have no members that a script could list, so the result
  // is empty and not an error.
  if (isSandboxValue(value)) return []
  if (Array.isArray(value)) return indexKeys(value)
  if (isDataObject(value)) return Object.keys(value)
  throw new InterpreterRuntimeError("Object.keys expects a data object or array.", node)
}

/** Skips holes, and the additional properties of a regular expression match. */
export const indexKeys = (array: Value[]) => Object.keys(array.slice())

function membersOf(value: Value, name: string, node: Node): DataObject {
  // Called only for its check, which throws if the value holds something other than data, such as
  // a function.
  boundedData(value, `Object.${name} input`)
  // An empty object lets the callers go on as usual: `Object.values(new Set([1]))` returns an
  // empty array.
  if (isSandboxValue(value)) return newObject()
  if (isDataObject(value)) return value
  throw new InterpreterRuntimeError(`Object.${name} expects a data object.`, node)
}

/**
 * Leaves its first argument alone. With `a = { x: 1 }`, the call `Object.assign(a, { y: 2 })`
 * returns `{ x: 1, y: 2 }`, and `a` still has only `x`. Scripts must use the returned object.
 */
function assign(sources: Value[], node: Node) {
  const result = newObject()
  let count = 0
  for (const source of sources) {
    // Null is skipped as in JavaScript, and sandbox values because they have no members to copy.
    if (source === null || source === undefined || isSandboxValue(source)) continue
    if (!isDataObject(boundedData(source, "Object.assign input"))) {
      throw new InterpreterRuntimeError("Object.assign expects data objects.", node)
    }
    const members = Object.entries(source)
    // Adds up the members of all sources before copying them. A key that occurs in two sources
    // counts twice, so the total is never lower than the size of the result.
    checkKeyCount((count += members.length), node)
    // Later sources replace members of earlier ones.
    for (const [key, value] of members) setMember(result, key, value, node)
  }
  return result
}

function fromEntries(value: Value, node: Node) {
  const entries = entriesOf(value, node)
  checkKeyCount(entries.length, node)
  const result = newObject()
  // Keys are converted to text, so 1 and "1" are the same member. If a key is repeated, the last
  // one wins: the query `a=1&a=2` gives `{ a: "2" }`.
  for (const [key, member] of entries) setMember(result, coerceToString(key), member, node)
  return result
}

function entriesOf(value: Value, node: Node): readonly (readonly Value[])[] {
  // Maps and search parameters already consist of pairs, so they need neither the data check nor
  // the check of the shape below.
  if (value instanceof SandboxMap) return [...value.map]
  if (value instanceof SandboxURLSearchParams) return [...value.params]
  if (!Array.isArray(boundedData(value, "Object.fromEntries input"))) {
    throw new InterpreterRuntimeError("Object.fromEntries expects an array of [key, value] pairs.", node)
  }
  const entries = value as Value[]
  // An entry may have any length. The caller reads its first two items, so the value for `['a']`
  // is undefined.
  if (entries.every((entry) => Array.isArray(entry))) return entries
  throw new InterpreterRuntimeError("Object.fromEntries expects [key, value] pairs.", node)
}

function setMember(target: DataObject, key: string, value: Value, node: Node) {
  // Keys may come from data that the script computed, so they are checked at the moment of
  // writing. `assign` and `fromEntries` write members only through this function, and new methods
  // that build objects should do the same.
  if (isBlockedMember(key)) throw unavailable(`Property '${key}'`, node)
  target[key] = value
}

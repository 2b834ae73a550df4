// Reading members: `value.name` and `value[key]`.

import type { MemberExpression, Node } from "acorn"
import { InterpreterRuntimeError, isBlockedMember } from "#server/codemode/diagnostic.ts"
import { unavailable } from "#server/codemode/interpreter/builtin/refusal.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { toPropertyKey } from "#server/codemode/interpreter/key.ts"
import {
  CoercionFunction,
  GlobalMethodReference,
  GlobalNamespace,
  IntrinsicReference,
  isDataObject,
  isNullish,
  isSandboxValue,
  PromiseMethodReference,
  promiseMethods,
  PromiseNamespace,
  Reference,
  SandboxDate,
  SandboxMap,
  SandboxPromise,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
  ToolReference,
  type Value
} from "#server/codemode/interpreter/value.ts"

/** What an optional chain yields from the first missing link on; its end makes undefined of it, so no script holds it. */
export const shortCircuit = new (class OptionalShortCircuit extends Reference {})()

export interface Member {
  readonly object: Value
  /** A number only where an array is read by one, as nearly every loop does. */
  readonly key: string | number
}

/** Evaluates the object and the key, in this order; undefined where the chain ends early. */
export function evaluateMember(evaluator: Evaluator, node: MemberExpression): Member | undefined {
  const object = evaluator.evaluateExpression(node.object)
  if (object === shortCircuit || (node.optional && isNullish(object))) return undefined
  const { property } = node
  if (!node.computed && property.type === "Identifier") return { object, key: property.name }
  const key = evaluator.evaluateExpression(property)
  return { object, key: typeof key === "number" && Array.isArray(object) ? key : toPropertyKey(key, property) }
}

export function readMember({ object, key }: Member, node: Node): Value {
  if (typeof key === "number") return (object as Value[])[key]
  if (isNullish(object))
    throw new InterpreterRuntimeError(`Cannot read properties of ${object} (reading '${key}').`, node).as("TypeError")
  if (object instanceof ToolReference) return new ToolReference([...object.path, key])
  if (isBlockedMember(key)) throw unavailable(`Property '${key}'`, node)
  if (isDataObject(object)) return object[key]
  if (object instanceof Reference) return readStatic(object, key, node)
  return readProperty(object, key) ?? (isMethod(object, key) ? new IntrinsicReference(object, key) : undefined)
}

function readStatic(object: Reference, key: string, node: Node): Value {
  if (object instanceof PromiseNamespace) {
    const method = promiseMethods.find((name) => name === key)
    if (method) return new PromiseMethodReference(method)
    throw unavailable(`Promise.${key}`, node)
  }
  if (object instanceof GlobalNamespace || (object instanceof CoercionFunction && isNamespace(object.name)))
    return constantOf(object.name, key) ?? new GlobalMethodReference(object.name as "Number", key)
  if (object instanceof SandboxPromise)
    throw new InterpreterRuntimeError(`A promise has no '${key}' in CodeMode; await it to get its value.`, node)
  return undefined
}

const isNamespace = (name: string) => name === "Number" || name === "String"

/** `Math.PI`, `Number.MAX_SAFE_INTEGER` and the like. */
function constantOf(namespace: string, key: string) {
  const constants = new Map<string, object>([
    ["Math", Math],
    ["Number", Number]
  ])
  const value: unknown = /^[A-Z]/.test(key) && Reflect.get(constants.get(namespace) ?? {}, key)
  return typeof value === "number" ? value : undefined
}

function readProperty(object: Value, key: string): Value {
  // An array has other names than these only as the result of a pattern.
  if (Array.isArray(object) || typeof object === "string")
    return key === "length" || Object.hasOwn(Object(object), key) ? object[key as "length"] : undefined
  if (object instanceof SandboxURL) return readURLAttribute(object, key)
  if (object instanceof SandboxRegExp) return regexProperties.has(key) ? object.regex[key as "source"] : undefined
  if (key !== "size") return undefined
  if (object instanceof SandboxMap) return object.map.size
  if (object instanceof SandboxSet) return object.set.size
  return object instanceof SandboxURLSearchParams ? object.params.size : undefined
}

const regexProperties = new Set(["source", "flags", "lastIndex", "global", "ignoreCase", "multiline", "sticky"])

function readURLAttribute({ url }: SandboxURL, key: string): Value {
  // A view: what is set in it changes the address.
  if (key === "searchParams") return new SandboxURLSearchParams(url.searchParams)
  const value: unknown = Reflect.get(url, key)
  return typeof value === "string" ? value : undefined
}

const prototypes = new Map<unknown, object>([
  [SandboxDate, Date.prototype],
  [SandboxRegExp, RegExp.prototype],
  [SandboxMap, Map.prototype],
  [SandboxSet, Set.prototype],
  [SandboxURL, URL.prototype],
  [SandboxURLSearchParams, URLSearchParams.prototype]
])

/** JavaScript's names for them. Whether scripts have this one shows when it is called. */
export function isMethod(object: Value, key: string) {
  const prototype = isSandboxValue(object) ? prototypes.get(object.constructor) : Object.getPrototypeOf(object)
  return typeof Object.getOwnPropertyDescriptor(prototype, key)?.value === "function"
}

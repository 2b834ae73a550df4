// Reads members: `value.name` and `value[key]`.

import type { MemberExpression, Node } from "acorn"
import { InterpreterRuntimeError, isBlockedMember } from "#server/codemode/diagnostic.ts"
import { toPropertyKey } from "#server/codemode/interpreter/builtin/coercion.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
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

/**
 * The value of an optional chain that has ended early. It becomes undefined at the end of the chain, so scripts never
 * see it.
 */
export const shortCircuit = new (class OptionalShortCircuit extends Reference {})()

export interface Member {
  readonly object: Value
  /** A number only if an array is accessed by a number, which is fast and happens in most loops. */
  readonly key: string | number
}

/** Evaluates first the object and then the key. Returns undefined if an optional chain ends here. */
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
    throw new InterpreterRuntimeError(`Cannot read properties of ${object} (reading '${key}').`, node).withType(
      "TypeError"
    )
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

/** Returns constants such as `Math.PI` and `Number.MAX_SAFE_INTEGER`. */
function constantOf(namespace: string, key: string) {
  const constants = new Map<string, object>([
    ["Math", Math],
    ["Number", Number]
  ])
  const value: unknown = /^[A-Z]/.test(key) && Reflect.get(constants.get(namespace) ?? {}, key)
  return typeof value === "number" ? value : undefined
}

function readProperty(object: Value, key: string): Value {
  // Arrays have other properties only if they are the result of a regular expression match.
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
  // Connected to the URL: changes affect both.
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

/** Whether JavaScript has this method. If the interpreter doesn't support it, calling it throws. */
export function isMethod(object: Value, key: string) {
  const prototype = isSandboxValue(object) ? prototypes.get(object.constructor) : Object.getPrototypeOf(object)
  return typeof Object.getOwnPropertyDescriptor(prototype, key)?.value === "function"
}

// All values that a script can have. It must never get anything else: no host function, and no object with a prototype.

import type { BlockStatement, Expression, Node, Pattern } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"

export type Value = undefined | null | boolean | number | string | Value[] | DataObject | BuiltinValue | Reference

/** Always created with `newObject`, so that it inherits nothing. */
export interface DataObject {
  [key: string]: Value
}

/** An empty, frozen prototype. Objects without a prototype would be as safe, but they are several times slower. */
export const dataPrototype: object = Object.freeze(Object.create(null))

function DataRecord() {}
DataRecord.prototype = dataPrototype

export const newObject = (): DataObject => new (DataRecord as unknown as new () => DataObject)()

/** Values such as dates and maps. Operators treat them as data, but they are converted when they leave the script. */
export abstract class BuiltinValue {
  /** Only for the compiler, which treats classes with the same members as equal. */
  declare protected readonly isBuiltin: true
}

export class SandboxDate extends BuiltinValue {
  /** Milliseconds since 1970, or NaN if the date is invalid. */
  readonly time: number

  constructor(time: number) {
    super()
    this.time = time
  }
}

export class SandboxRegExp extends BuiltinValue {
  readonly regex: RegExp

  constructor(regex: RegExp) {
    super()
    this.regex = regex
  }
}

export class SandboxMap extends BuiltinValue {
  readonly map: Map<Value, Value>

  constructor(entries?: Iterable<readonly [Value, Value]>) {
    super()
    this.map = new Map(entries)
  }
}

export class SandboxSet extends BuiltinValue {
  readonly set: Set<Value>

  constructor(items?: Iterable<Value>) {
    super()
    this.set = new Set(items)
  }
}

export class SandboxURL extends BuiltinValue {
  readonly url: URL

  constructor(url: URL) {
    super()
    this.url = url
  }
}

export class SandboxURLSearchParams extends BuiltinValue {
  readonly params: URLSearchParams

  constructor(params: URLSearchParams) {
    super()
    this.params = params
  }
}

/** Something that a script can use, but neither inspect nor pass on as data. */
export abstract class Reference {
  declare protected readonly isReference: true
}

/** A path in the tree of tools. It is empty for `tools` itself. */
export class ToolReference extends Reference {
  readonly path: readonly string[]

  constructor(path: readonly string[]) {
    super()
    this.path = path
  }
}

/** A function that the script has defined, with its enclosing scope. */
export class CodeModeFunction extends Reference {
  readonly parameters: readonly Pattern[]
  readonly body: BlockStatement | Expression
  readonly scope: Scope

  constructor(parameters: readonly Pattern[], body: BlockStatement | Expression, scope: Scope) {
    super()
    this.parameters = parameters
    this.body = body
    this.scope = scope
  }
}

/** A method, bound to the value that it was read from. */
export class IntrinsicReference extends Reference {
  readonly receiver: Value
  readonly name: string

  constructor(receiver: Value, name: string) {
    super()
    this.receiver = receiver
    this.name = name
  }
}

abstract class NamedReference<Name extends string> extends Reference {
  readonly name: Name

  constructor(name: Name) {
    super()
    this.name = name
  }
}

export const namespaceNames = [
  "Object",
  "Math",
  "JSON",
  "Array",
  "console",
  "Date",
  "RegExp",
  "Map",
  "Set",
  "URL",
  "URLSearchParams"
] as const
export class GlobalNamespace extends NamedReference<(typeof namespaceNames)[number]> {}

export const coercionNames = ["Number", "String", "Boolean", "parseInt", "parseFloat"] as const
export class CoercionFunction extends NamedReference<(typeof coercionNames)[number]> {}

export const uriNames = ["encodeURI", "encodeURIComponent", "decodeURI", "decodeURIComponent"] as const
export class UriFunction extends NamedReference<(typeof uriNames)[number]> {}

export const errorNames = ["Error", "TypeError", "SyntaxError", "ReferenceError", "RangeError", "URIError"] as const
export class ErrorConstructorReference extends NamedReference<(typeof errorNames)[number]> {}

/** A static method, such as `Math.max`. `Number` and `String` have static methods too. */
export class GlobalMethodReference extends Reference {
  readonly namespace: GlobalNamespace["name"] | "Number" | "String"
  readonly name: string

  constructor(namespace: GlobalMethodReference["namespace"], name: string) {
    super()
    this.namespace = namespace
    this.name = name
  }
}

/** The global `Promise`. */
export class PromiseNamespace extends Reference {
  declare protected readonly isPromiseNamespace: true
}

export const promiseMethods = ["all", "allSettled", "race", "resolve", "reject"] as const
export class PromiseMethodReference extends NamedReference<(typeof promiseMethods)[number]> {}

export type Outcome =
  | { readonly status: "fulfilled"; readonly value: Value }
  /** The error that is thrown when the promise is awaited. */
  | { readonly status: "rejected"; readonly error: unknown }
  /** Another promise has won a `Promise.race`. */
  | { readonly status: "cancelled" }

export class SandboxPromise extends Reference {
  /** The number of the tool call. Undefined if the promise was created with its outcome. */
  readonly call: number | undefined
  outcome: Outcome | undefined
  /** True if the promise was passed to a `Promise` method, so that its failure doesn't count as unhandled. */
  isHandled = false

  constructor(callOrOutcome: { readonly call: number } | { readonly outcome: Outcome }) {
    super()
    this.call = "call" in callOrOutcome ? callOrOutcome.call : undefined
    this.outcome = "outcome" in callOrOutcome ? callOrOutcome.outcome : undefined
  }
}

export interface Binding {
  readonly mutable: boolean
  value: Value
  /** False only for a parameter that has no value yet. */
  initialized: boolean
}

export class Scope {
  readonly parent: Scope | undefined
  #bindings: Map<string, Binding> | undefined

  constructor(parent?: Scope) {
    this.parent = parent
  }

  /** Created on first use, because most blocks declare nothing. */
  get bindings() {
    return this.#bindings ?? noBindings
  }

  bind(name: string, value: Value, mutable: boolean, initialized = true) {
    this.#bindings ??= new Map()
    this.#bindings.set(name, { mutable, value, initialized })
  }
}

const noBindings: ReadonlyMap<string, Binding> = new Map()

export const isSandboxValue = (value: unknown): value is BuiltinValue => value instanceof BuiltinValue

/** Whether the value is neither a primitive nor an array or data object. */
const isRuntimeReference = (value: unknown): value is BuiltinValue | Reference =>
  value instanceof BuiltinValue || value instanceof Reference

export const isNullish = (value: Value): value is null | undefined => value === null || value === undefined

export const isDataObject = (value: Value): value is DataObject =>
  typeof value === "object" && value !== null && !Array.isArray(value) && !isRuntimeReference(value)

/** The functions that built-in functions accept as callbacks. */
export const isFunction = (value: Value): value is CodeModeFunction | CoercionFunction | UriFunction =>
  value instanceof CodeModeFunction || value instanceof CoercionFunction || value instanceof UriFunction

/** Whether the value contains a reference at any depth. Dates, maps and similar values count as data. */
export const containsOpaqueReference = (value: Value) => contains(value, (item) => item instanceof Reference)

export const containsRuntimeReference = (value: Value) => contains(value, isRuntimeReference)

/**
 * Tests the value and everything that its arrays and data objects contain. Not recursive, because they may be nested
 * deeply.
 */
function contains(value: Value, isMatch: (item: Value) => boolean) {
  if (typeof value !== "object" || value === null) return false
  if (isMatch(value)) return true
  const members = objectsIn(value)
  if (members.length === 0) return false
  const seen = new Set<Value>(members)
  for (const item of seen) {
    if (isMatch(item)) return true
    for (const member of objectsIn(item)) seen.add(member)
  }
  return false
}

const objectsIn = (value: Value) =>
  isRuntimeReference(value)
    ? []
    : (Array.isArray(value) ? value : Object.values(value as DataObject)).filter(
        (member) => typeof member === "object" && member !== null
      )

const errorTypes = new WeakMap<object, string>()

/** Returns a data object that `instanceof` recognises as an error of this type. */
export function createErrorValue(type: string, message: string): DataObject {
  const error = Object.assign(newObject(), { name: type, message })
  errorTypes.set(error, type)
  return error
}

export const errorTypeOf = (value: Value) =>
  typeof value === "object" && value !== null ? errorTypes.get(value) : undefined

/**
 * Throws if the value contains the container. Values of a script are never circular, so that they can always be copied.
 */
export function rejectCircularInsertion(container: Value, value: Value, label: string, node: Node) {
  if (contains(value, (item) => item === container))
    throw new InterpreterRuntimeError(`${label} contains a circular value.`, node, "InvalidDataValue")
}

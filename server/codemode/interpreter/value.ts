// Everything that a script can hold. Nothing else may ever reach it: no host function, and no object with a prototype.

import type { BlockStatement, Expression, Pattern } from "acorn"

export type Value = undefined | null | boolean | number | string | Value[] | DataObject | BuiltinValue | Reference

/** Made with `newObject`, so that it inherits nothing. */
export interface DataObject {
  [key: string]: Value
}

/** Empty for good. An object without any prototype would inherit as little, but engines make it several times slower. */
export const dataPrototype: object = Object.freeze(Object.create(null))

function DataRecord() {}
DataRecord.prototype = dataPrototype

export const newObject = (): DataObject => new (DataRecord as unknown as new () => DataObject)()

/** The values that constructors make: data to operators, but not to the outside. */
export abstract class BuiltinValue {
  /** For the compiler alone, to which classes of like members are the same. */
  declare protected readonly isBuiltin: true
}

export class SandboxDate extends BuiltinValue {
  /** Milliseconds since 1970; NaN when invalid. */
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

/** What a script may use, but neither inspect nor hand on as data. */
export abstract class Reference {
  declare protected readonly isReference: true
}

/** A place in the tree of tools; `tools` itself has the empty path. */
export class ToolReference extends Reference {
  readonly path: readonly string[]

  constructor(path: readonly string[]) {
    super()
    this.path = path
  }
}

/** A function of the script, with the scope that it was made in. */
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

/** A static of a namespace, such as `Math.max`. `Number` and `String` have statics too. */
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
  /** `error` is what the interpreter fails with when the promise is awaited. */
  | { readonly status: "rejected"; readonly error: unknown }
  /** `Promise.race` had another winner. */
  | { readonly status: "cancelled" }

export class SandboxPromise extends Reference {
  /** The number of the tool call that settles it; absent where the outcome was there from the start. */
  readonly call: number | undefined
  outcome: Outcome | undefined
  /** A `Promise` function got it, so its failure is nobody's oversight. */
  isHandled = false

  constructor(from: { readonly call: number } | { readonly outcome: Outcome }) {
    super()
    this.call = "call" in from ? from.call : undefined
    this.outcome = "outcome" in from ? from.outcome : undefined
  }
}

export interface Binding {
  readonly mutable: boolean
  value: Value
  /** False only for a parameter that is not bound yet. */
  initialized: boolean
}

export class Scope {
  readonly parent: Scope | undefined
  #bindings: Map<string, Binding> | undefined

  constructor(parent?: Scope) {
    this.parent = parent
  }

  /** Most blocks declare nothing. */
  get bindings() {
    return this.#bindings ?? none
  }

  bind(name: string, value: Value, mutable: boolean, initialized = true) {
    this.#bindings ??= new Map()
    this.#bindings.set(name, { mutable, value, initialized })
  }
}

const none: ReadonlyMap<string, Binding> = new Map()

export const isSandboxValue = (value: unknown): value is BuiltinValue => value instanceof BuiltinValue

/** Neither a primitive nor a container of data. */
const isRuntimeReference = (value: unknown): value is BuiltinValue | Reference =>
  value instanceof BuiltinValue || value instanceof Reference

export const isNullish = (value: Value): value is null | undefined => value === null || value === undefined

export const isDataObject = (value: Value): value is DataObject =>
  typeof value === "object" && value !== null && !Array.isArray(value) && !isRuntimeReference(value)

/** Functions that built-in functions accept as callbacks. */
export const isFunction = (value: Value): value is CodeModeFunction | CoercionFunction | UriFunction =>
  value instanceof CodeModeFunction || value instanceof CoercionFunction || value instanceof UriFunction

/** Whether a reference stands anywhere in it; dates, maps and the like count as data. */
export const containsOpaqueReference = (value: Value) => contains(value, (item) => item instanceof Reference)

export const containsRuntimeReference = (value: Value) => contains(value, isRuntimeReference)

/** Looks at a value and at all that its arrays and data objects hold; without recursion, as they may nest deeply. */
export function contains(value: Value, wanted: (item: Value) => boolean) {
  if (typeof value !== "object" || value === null) return false
  if (wanted(value)) return true
  const members = objectsIn(value)
  if (members.length === 0) return false
  const seen = new Set<Value>(members)
  for (const item of seen) {
    if (wanted(item)) return true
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

/** A data object with a hidden mark, which `instanceof` reads. */
export function createErrorValue(type: string, message: string): DataObject {
  const error = Object.assign(newObject(), { name: type, message })
  errorTypes.set(error, type)
  return error
}

export const errorTypeOf = (value: Value) =>
  typeof value === "object" && value !== null ? errorTypes.get(value) : undefined

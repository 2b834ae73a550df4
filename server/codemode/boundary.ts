// Copies plain data between a script and the outside, so that neither side can change the other's objects.

import { isBlockedMember, ToolRuntimeError } from "#server/codemode/diagnostic.ts"
import { checkTextLength, maxTextLength } from "#server/codemode/interpreter/size.ts"
import {
  BuiltinValue,
  dataPrototype,
  newObject,
  SandboxDate,
  SandboxPromise,
  SandboxURL,
  type Value
} from "#server/codemode/interpreter/value.ts"

const MAX_VALUE_DEPTH = 500

/** Returns the value if it contains only data, and throws otherwise. `label` is the beginning of the error message. */
export function boundedData<Data extends Value>(value: Data, label: string): Data {
  if (typeof value !== "string" && typeof value !== "number")
    check(value, label, (item) => item instanceof BuiltinValue)
  return value
}

/** Returns a copy in the interpreter's format: objects inherit nothing, and dates and URLs are strings. */
export function copyIn(root: unknown, label: string, maxLength = maxTextLength): Value {
  check(root, label, isValueObject)
  // A value that occurs several times is copied each time, so a small value can have a huge copy.
  let size = 0
  const copy = (value: unknown): Value => {
    checkTextLength((size += typeof value === "string" ? value.length + 1 : 1), label, undefined, maxLength)
    if (typeof value !== "object" || value === null) return value as Value
    if (Array.isArray(value)) return Array.from(value, copy)
    if (value instanceof SandboxDate) return isoText(new Date(value.time))
    if (value instanceof Date) return isoText(value)
    if (value instanceof SandboxURL) return value.url.href
    if (value instanceof URL) return value.href
    const copied = newObject()
    if (!isValueObject(value)) for (const [name, member] of Object.entries(value)) copied[name] = copy(member)
    return copied
  }
  return copy(root)
}

/** Returns a copy of checked data as JSON values. `undefinedAsNull` is set only for the result of a script. */
export function copyOut(value: Value, undefinedAsNull: boolean): unknown {
  if (value === undefined && undefinedAsNull) return null
  if (typeof value === "number" && !Number.isFinite(value)) return null
  if (typeof value !== "object" || value === null) return value
  if (Array.isArray(value)) return Array.from(value, (item) => copyOut(item, undefinedAsNull))
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, copyOut(member, undefinedAsNull)]))
}

const hostTypes = [Date, RegExp, Map, Set, URL, URLSearchParams]
const isValueObject = (value: object) =>
  value instanceof BuiltinValue || hostTypes.some((type) => value instanceof type)

function check(root: unknown, label: string, isAllowedObject: (value: object) => boolean) {
  const fail = (fault: string): never => {
    throw new ToolRuntimeError("InvalidDataValue", `${label} ${fault}`)
  }
  const path = new Set<object>()
  let visits = 0
  const visit = (value: unknown, depth: number) => {
    // A value that occurs several times is visited each time.
    if (++visits > maxTextLength) fail(`exceeds the maximum size of ${maxTextLength} values.`)
    if (depth > MAX_VALUE_DEPTH) fail(`exceeds the maximum value depth of ${MAX_VALUE_DEPTH}.`)
    if (value === null || value === undefined) return
    if (typeof value === "string" || typeof value === "boolean" || typeof value === "number") return
    if (typeof value !== "object") return fail("must contain data only.")
    if (value instanceof SandboxPromise) {
      fail(
        "contains an un-awaited Promise; await tool calls (e.g. `const result = await tools.ns.tool(...)`) before using their results."
      )
    }
    const isList = Array.isArray(value)
    const isPlain = isList || [null, Object.prototype, dataPrototype].includes(Object.getPrototypeOf(value))
    if (!isPlain) return isAllowedObject(value) || fail("must contain plain objects only.")
    if (path.has(value)) fail("contains a circular value.")

    path.add(value)
    if (isList) for (const item of value) visit(item, depth + 1)
    else {
      for (const [name, member] of Object.entries(value)) {
        if (isBlockedMember(name)) fail(`contains blocked property '${name}'.`)
        visit(member, depth + 1)
      }
    }
    path.delete(value)
  }
  visit(root, 0)
}

const isoText = (date: Date) => (Number.isFinite(date.getTime()) ? date.toISOString() : null)

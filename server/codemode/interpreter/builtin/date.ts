/*
 * Creates dates for scripts and answers the calls on them and on `Date` itself. A date is kept as
 * a plain number of milliseconds, with NaN for an invalid one, and each method call builds a
 * temporary `Date` from that number. The text form is always in UTC, while date parts and getters
 * without "UTC" in their name follow the time zone of the server.
 */
import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { coerceToNumber, coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import { SandboxDate, type Value } from "#server/codemode/interpreter/value.ts"

export const constructDate = (args: Value[]) => new SandboxDate(timeOf(args))

function timeOf(args: Value[]) {
  if (args.length === 0) return Date.now()
  // With two or more arguments, they are year, month and so on in local time, and the month counts
  // from 0.
  if (args.length > 1) return new Date(...dateParts(args)).getTime()
  const [value] = args
  if (value instanceof SandboxDate) return value.time
  // In JavaScript, null would mean 1970. Here it is invalid.
  return typeof value === "number" || typeof value === "string" ? new Date(value).getTime() : NaN
}

/**
 * The type names just two numbers to satisfy the signatures of `Date`, but all the arguments are
 * passed on.
 */
const dateParts = (args: Value[]) => args.map(coerceToNumber) as [year: number, month: number]

export function invokeDateStatic(name: string, args: Value[], node: Node) {
  switch (name) {
    case "now":
      return Date.now()
    case "parse":
      return Date.parse(coerceToString(args[0]))
    case "UTC":
      return Date.UTC(...dateParts(args))
    default:
      throw unavailable(`Date.${name}`, node)
  }
}

const getters = [
  "getTime",
  "valueOf",
  "getTimezoneOffset",
  "getFullYear",
  "getMonth",
  "getDate",
  "getDay",
  "getHours",
  "getMinutes",
  "getSeconds",
  "getMilliseconds",
  "getUTCFullYear",
  "getUTCMonth",
  "getUTCDate",
  "getUTCDay",
  "getUTCHours",
  "getUTCMinutes",
  "getUTCSeconds",
  "getUTCMilliseconds"
] as const

export function invokeDateMethod(receiver: SandboxDate, name: string, node: Node) {
  if (name === "toString") return coerceToString(receiver)
  const date = new Date(receiver.time)
  // Returns null for an invalid date, where `toISOString` throws.
  if (name === "toJSON") return date.toJSON()
  if (name === "toISOString") {
    if (Number.isNaN(receiver.time)) throw new InterpreterRuntimeError("Invalid time value.", node)
    return date.toISOString()
  }
  // Searching the list limits the access below to these names, so setters such as `setTime` stay
  // out of reach.
  const getter = getters.find((getter) => getter === name)
  if (getter === undefined) throw unavailable(`Date method '${name}'`, node)
  return date[getter]()
}

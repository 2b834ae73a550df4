// `Math`, `Number` and the methods of numbers. Arguments are not converted: a string is treated as a mistake.

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { coerceToString, parseInteger } from "#server/codemode/interpreter/builtin/coercion.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import type { Value } from "#server/codemode/interpreter/value.ts"

const { max, min, abs, floor, ceil, round, trunc, sign, sqrt, cbrt, pow, hypot, log, log2, log10, exp } = Math
/**
 * The complete list of supported functions. A name that isn't in it, such as `random`, is refused,
 * and the `Map` keeps inherited names of `Math` from being found.
 */
const mathMethods = new Map<string, (...values: number[]) => number>(
  Object.entries({ max, min, abs, floor, ceil, round, trunc, sign, sqrt, cbrt, pow, hypot, log, log2, log10, exp })
)

export function invokeMathMethod(name: string, args: Value[], node: Node) {
  const method = mathMethods.get(name)
  if (method === undefined) throw unavailable(`Math.${name}`, node)
  return method(...numberArguments(args, `Math.${name}`, node))
}

/**
 * Returns the same array, now typed as numbers. An empty list passes, so `Math.max()` gives
 * -Infinity and `Math.abs()` gives NaN, as in JavaScript.
 */
export function numberArguments(args: Value[], name: string, node: Node) {
  if (args.every((value) => typeof value === "number")) return args
  throw new InterpreterRuntimeError(`${name} expects number arguments.`, node)
}

export function invokeNumberStatic(name: string, [value, radix]: Value[], node: Node) {
  switch (name) {
    case "isInteger":
    case "isFinite":
    case "isNaN":
    case "isSafeInteger":
      // These functions don't convert their argument either, so any value is accepted:
      // `Number.isNaN("x")` is false.
      return Number[name](value)
    case "parseInt":
      return parseInteger(value, radix, "Number.parseInt", node)
    case "parseFloat":
      return parseFloat(coerceToString(value))
    default:
      throw unavailable(`Number.${name}`, node)
  }
}

export function invokeNumberMethod(receiver: number, name: string, [digits]: Value[], node: Node) {
  if (name !== "toFixed" && name !== "toExponential" && name !== "toPrecision" && name !== "toString") {
    throw unavailable(`Number method '${name}'`, node)
  }
  // Undefined is allowed and selects the default of the method: `5..toPrecision()` returns "5".
  if (digits !== undefined && typeof digits !== "number") {
    throw new InterpreterRuntimeError(`Number.${name} expects a number argument.`, node)
  }
  // Written as a negation so that NaN, for which both comparisons are false, is refused as well. A
  // radix of 36.5 passes, because JavaScript cuts it down to 36.
  if (name === "toString" && digits !== undefined && !(digits >= 2 && digits < 37)) {
    throw new InterpreterRuntimeError("Number.toString radix must be between 2 and 36.", node)
  }
  return receiver[name](digits)
}

// Operators. They accept only data, and convert it as JavaScript does.

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import { checkTextLength } from "#server/codemode/interpreter/size.ts"
import {
  CoercionFunction,
  containsOpaqueReference,
  ErrorConstructorReference,
  errorTypeOf,
  GlobalNamespace,
  isNullish,
  isSandboxValue,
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
 * Operands are reduced to these types before an operator of the host runs, so the host doesn't
 * convert objects by itself.
 */
type Primitive = undefined | null | boolean | number | string

/** The operands can be any primitive values. The types only satisfy the compiler. */
const operations = new Map<string, (left: number, right: number) => Primitive>([
  ["+", (left, right) => left + right],
  ["-", (left, right) => left - right],
  ["*", (left, right) => left * right],
  ["/", (left, right) => left / right],
  ["%", (left, right) => left % right],
  ["**", (left, right) => left ** right],
  ["<", (left, right) => left < right],
  ["<=", (left, right) => left <= right],
  [">", (left, right) => left > right],
  [">=", (left, right) => left >= right],
  ["&", (left, right) => left & right],
  ["|", (left, right) => left | right],
  ["^", (left, right) => left ^ right],
  ["<<", (left, right) => left << right],
  [">>", (left, right) => left >> right],
  [">>>", (left, right) => left >>> right]
])

/**
 * Also serves compound assignments, which pass the operator without its `=`. `instanceof` and the
 * equality operators leave before the data checks: constructors are references themselves, and
 * equality chooses a cheaper check of its own.
 */
export function applyBinaryOperator(operator: string, left: Value, right: Value, node: Node): Value {
  if (operator === "instanceof") return instanceofValue(left, right, node)
  if (operator === "===" || operator === "==") return areEqual(left, right, operator === "==", node)
  if (operator === "!==" || operator === "!=") return !areEqual(left, right, operator === "!=", node)
  requireData(left, "Binary", node)
  // For `in`, the right side is checked only at its top level, since its keys are tested but its
  // members aren't used. Passing undefined selects the default check, which searches the members
  // as well.
  requireData(right, "Binary", node, operator === "in" ? isReference : undefined)
  if (operator === "in") {
    if (isSandboxValue(right)) return false
    // Keys are compared as text, and only own keys count: `0 in [5]` looks for "0" and is true,
    // while `"toString" in {}` is false.
    if (typeof right === "object" && right !== null) return Object.hasOwn(right, coerceToString(toPrimitive(left)))
    throw new InterpreterRuntimeError("The 'in' operator requires a data object on the right-hand side.", node)
  }
  const operation = operations.get(operator)
  if (!operation) throw new InterpreterRuntimeError(`Unsupported binary operator '${operator}'.`, node)
  // Dates are the reason for the two conversions. With dates at 5000 and 2000 milliseconds, `-`
  // gives 3000 and `<` compares the numbers, but `+` joins their texts.
  const [one, other] =
    operator === "+" ? [textOfObject(left), textOfObject(right)] : [toPrimitive(left), toPrimitive(right)]
  // The length of the result is known in advance, 3 + 2 = 5 for "abc" and "de", so a text that is
  // too long is rejected without being built.
  if (operator === "+" && typeof one === "string" && typeof other === "string")
    checkTextLength(one.length + other.length, "Binary expression result", node)
  return operation(one as number, other as number)
}

function requireData(value: Value, label: string, node: Node, isOpaque = containsOpaqueReference) {
  if (isOpaque(value))
    throw new InterpreterRuntimeError(`${label} operators require data values in CodeMode.`, node, "InvalidDataValue")
}

function areEqual(left: Value, right: Value, isLoose: boolean, node: Node) {
  // True if a loose comparison has an object on exactly one side and no null or undefined: `[1] ==
  // "1"` is converted, but `[1] == null` and `[1] == [1]` are not.
  const isConverted = isLoose && !isNullish(left) && !isNullish(right) && isObject(left) !== isObject(right)
  // Searches the members only if they are converted. Otherwise, comparing a long list with null in a loop would read
  // the whole list each time.
  const isOpaque = isConverted ? containsOpaqueReference : isReference
  requireData(left, "Binary", node, isOpaque)
  requireData(right, "Binary", node, isOpaque)
  // Two objects are equal only if they are the same object, even with `==`.
  if (!isLoose || (isObject(left) && isObject(right))) return left === right
  // Null and undefined equal each other and nothing else, so `null == 0` is false.
  if (isNullish(left) || isNullish(right)) return isNullish(left) && isNullish(right)
  // oxlint-disable-next-line eqeqeq
  return toPrimitive(left) == toPrimitive(right)
}

const isReference = (value: Value) => value instanceof Reference

/** Dates are converted to numbers, all other objects to strings. */
const toPrimitive = (value: Value): Primitive => (value instanceof SandboxDate ? value.time : textOfObject(value))

/**
 * Primitives pass through unchanged, so `+` can still tell numbers from text.
 */
const textOfObject = (value: Value): Primitive =>
  typeof value === "object" && value !== null ? coerceToString(value) : value

const isObject = (value: Value) => typeof value === "object" && value !== null

/**
 * `typeof` and `!` come before the data check, because they need no conversion and so work on
 * functions, tools and promises too. The other operators convert to a number: `-"5"` is -5, `~"5"`
 * is -6, and a date gives its time.
 */
export function applyUnaryOperator(operator: string, value: Value, node: Node): Value {
  if (operator === "typeof") return typeofValue(value)
  if (operator === "!") return !value
  requireData(value, "Unary", node)
  const operand = toPrimitive(value)
  switch (operator) {
    case "+":
      return Number(operand)
    case "-":
      return -Number(operand)
    case "~":
      return ~Number(operand)
    default:
      throw new InterpreterRuntimeError(`Unsupported unary operator '${operator}'.`, node)
  }
}

/**
 * In JavaScript, these namespaces are objects and not constructors, so `typeof Math` is "object"
 * while `typeof Date` is "function".
 */
const plainNamespaces: readonly string[] = ["Math", "JSON", "console"]

/**
 * References are objects of the host, so its own `typeof` would report functions and tools as
 * "object". The cases that really are objects are picked out first, and the remaining references
 * count as functions. `tools` gives "object", and `tools.a` gives "function".
 */
function typeofValue(value: Value) {
  if (!(value instanceof Reference)) return typeof value
  if (value instanceof SandboxPromise) return "object"
  if (value instanceof ToolReference) return value.path.length === 0 ? "object" : "function"
  return value instanceof GlobalNamespace && plainNamespaces.includes(value.name) ? "object" : "function"
}

/**
 * Maps the names that scripts use to the classes that hold the values, so `instanceof Date` tests
 * for a SandboxDate.
 */
const valueTypes = new Map<string, new (...args: never[]) => object>([
  ["Date", SandboxDate],
  ["RegExp", SandboxRegExp],
  ["Map", SandboxMap],
  ["Set", SandboxSet],
  ["URL", SandboxURL],
  ["URLSearchParams", SandboxURLSearchParams]
])

function instanceofValue(left: Value, right: Value, node: Node) {
  if (right instanceof ErrorConstructorReference) {
    const type = errorTypeOf(left)
    // A TypeError matches both `TypeError` and `Error`, but not `RangeError`. Values that aren't
    // errors have no type and match none of them.
    return type !== undefined && (right.name === "Error" || right.name === type)
  }
  if (right instanceof PromiseNamespace) return left instanceof SandboxPromise
  // Text and numbers here are primitives, so `5 instanceof Number` is false, as in JavaScript. A
  // function with a lower-case name is no constructor and goes on to the error.
  if (right instanceof CoercionFunction && /^[A-Z]/.test(right.name)) return false
  if (right instanceof GlobalNamespace) {
    if (right.name === "Array") return Array.isArray(left)
    if (right.name === "Object") return isObject(left)
    const type = valueTypes.get(right.name)
    // A namespace without an entry, such as Math, falls through to the error instead of giving
    // false.
    if (type) return left instanceof type
  }
  throw new InterpreterRuntimeError(
    "The right-hand side of 'instanceof' must be a constructor CodeMode knows: Error (or a specific error type " +
      "like TypeError), Date, RegExp, Map, Set, URL, URLSearchParams, Array, Object, or Promise.",
    node
  )
}

// Literals: numbers, strings, templates, regular expressions, arrays and objects.

import type { ArrayExpression, Literal, ObjectExpression, Property, SpreadElement, TemplateLiteral } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError, isBlockedMember } from "#server/codemode/diagnostic.ts"
import { coerceToString, toPropertyKey } from "#server/codemode/interpreter/builtin/coercion.ts"
import { constructRegExp } from "#server/codemode/interpreter/builtin/regexp.ts"
import { appendSpread } from "#server/codemode/interpreter/callback.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { checkKeyCount, joinTexts } from "#server/codemode/interpreter/size.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import {
  type DataObject,
  isDataObject,
  isSandboxValue,
  newObject,
  type Value
} from "#server/codemode/interpreter/value.ts"

export function evaluateLiteral(node: Literal): Value {
  // Has to come first: for a regular expression, the parser's `value` is a RegExp of the host or
  // null, not a sandbox value. Building it from the pattern on each evaluation also keeps state
  // such as `lastIndex` from being shared through the syntax tree.
  if (node.regex) return constructRegExp([node.regex.pattern, node.regex.flags], node)
  return typeof node.value === "bigint" ? boundedData(node.value as never, "Literal") : (node.value as Value)
}

export function evaluateTemplateLiteral(evaluator: Evaluator, node: TemplateLiteral) {
  const texts: string[] = []
  // There is always one more text than there are expressions. `a${1}b` has the texts `a` and `b`
  // and one expression, which gives `a`, `1`, `b`. The last text therefore finds no expression at
  // its index.
  for (const [index, quasi] of node.quasis.entries()) {
    const { cooked } = quasi.value
    // The parser leaves `cooked` empty for text with an invalid escape, which JavaScript permits
    // only in tagged templates.
    if (typeof cooked !== "string") throw new InterpreterRuntimeError("Invalid template literal quasi.", quasi)
    texts.push(cooked)
    const expression = node.expressions[index]
    if (expression)
      texts.push(coerceToString(boundedData(evaluator.evaluateExpression(expression), "Template interpolation")))
  }
  return joinTexts(texts, "", "Template literal", node)
}

export function evaluateArrayExpression(evaluator: Evaluator, { elements }: ArrayExpression) {
  const items: Value[] = []
  for (const element of elements) {
    // A gap in the list is null in the syntax tree and becomes an undefined item: `[1,,2]` gives
    // three items, with undefined in the middle, and not a sparse array.
    if (element?.type === "SpreadElement") appendSpread(items, evaluator, element, "Array spread requires")
    else items.push(element ? evaluator.evaluateExpression(element) : undefined)
  }
  return items
}

/**
 * Properties are applied in source order, so later ones win: `{a: 1, ...{a: 2}}` gives 2 for `a`,
 * and the reverse order gives 1.
 */
export function evaluateObjectExpression(evaluator: Evaluator, { properties }: ObjectExpression) {
  const object = newObject()
  for (const property of properties) {
    if (property.type === "SpreadElement") spreadInto(object, evaluator, property)
    else {
      // The key is computed and checked before the value is evaluated, so a rejected key throws
      // before the value has side effects.
      const key = keyOf(evaluator, property)
      object[key] = evaluator.evaluateExpression(property.value)
    }
  }
  return object
}

function spreadInto(object: DataObject, evaluator: Evaluator, node: SpreadElement) {
  const value = evaluator.evaluateExpression(node.argument)
  // These add no properties, so `{...null}` is an empty object.
  if (value === null || value === undefined || isSandboxValue(value)) return
  if (!isDataObject(value))
    throw new InterpreterRuntimeError("Object spread requires a data object in CodeMode.", node, "InvalidDataValue")
  for (const [key, member] of Object.entries(value)) {
    // Spread keys come from data and don't pass through `keyOf`, so they need the same check here.
    if (isBlockedMember(key)) throw unavailable(`Property '${key}'`, node)
    object[key] = member
  }
  // Counts the keys of the whole result once after copying, so several spreads in one literal add
  // up.
  checkKeyCount(Object.keys(object).length, node)
}

function keyOf(evaluator: Evaluator, node: Property) {
  const { computed, key, kind } = node
  // Getters and setters have the kinds `get` and `set` and are rejected here.
  if (kind !== "init") throw new InterpreterRuntimeError("Only init object properties are supported.", node)
  // In `{[name]: 1}` the variable `name` is evaluated, while in `{name: 1}` the word itself is the
  // key.
  const name = computed ? toPropertyKey(evaluator.evaluateExpression(key), key) : fixedKey(node)
  if (isBlockedMember(name)) throw unavailable(`Property '${name}'`, node)
  return name
}

function fixedKey({ key }: Property) {
  if (key.type === "Identifier") return key.name
  // Uses the parsed value and not the source text, so the key in `{0x10: 1}` is made from the
  // number 16.
  if (key.type === "Literal") return toPropertyKey(key.value as Value, key)
  throw new InterpreterRuntimeError("Unsupported object property key shape.", key)
}

// Destructuring, in declarations, parameters, loops and catch clauses.

import type { ArrayPattern, AssignmentProperty, Node, ObjectPattern, Pattern } from "acorn"
import { InterpreterRuntimeError, isBlockedMember } from "#server/codemode/diagnostic.ts"
import type { Machine } from "#server/codemode/interpreter/evaluator.ts"
import { declare } from "#server/codemode/interpreter/scope.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import { isDataObject, newObject, type Value } from "#server/codemode/interpreter/value.ts"

/**
 * Nested patterns return here through declareMembers and declareItems until each branch ends at an
 * identifier, which is bound in the current scope. The pattern `{ a: [b = 1] }` with the value `{
 * a: [] }` passes `[]` to declareItems, then undefined to the default, so `b` becomes 1.
 */
export function declarePattern(machine: Machine, pattern: Pattern, value: Value, mutable: boolean, node: Node): void {
  switch (pattern.type) {
    case "Identifier":
      return declare(machine.scope, pattern.name, value, mutable, node)
    case "AssignmentPattern": {
      // Only undefined selects the default, so null, 0 and "" are kept. The default is evaluated
      // only when needed, and after the names to its left are bound, so `{ a, b = a }` works.
      const actual = value === undefined ? machine.evaluateExpression(pattern.right) : value
      return declarePattern(machine, pattern.left, actual, mutable, node)
    }
    case "ObjectPattern":
      return declareMembers(machine, pattern, value, mutable)
    case "ArrayPattern":
      return declareItems(machine, pattern, value, mutable)
    default:
      throw new InterpreterRuntimeError(`Unsupported binding pattern '${pattern.type}'.`, pattern)
  }
}

function declareMembers(machine: Machine, pattern: ObjectPattern, value: Value, mutable: boolean) {
  // This also rejects null, undefined, arrays, dates and maps, so the member reads below work on
  // plain data objects only.
  if (!isDataObject(value))
    throw new InterpreterRuntimeError("Object destructuring requires a data object value.", pattern, "InvalidDataValue")
  const usedKeys = new Set<string>()
  for (const property of pattern.properties) {
    if (property.type === "RestElement") {
      const others = newObject()
      // The rest object gets the members that no earlier property has named. Nested values are
      // shared with the source, not copied.
      for (const [key, member] of Object.entries(value)) if (!usedKeys.has(key)) others[key] = member
      declarePattern(machine, property.argument, others, mutable, property)
      continue
    }
    const key = nameOf(property)
    // Checked before the member is read, so a blocked name fails even if the object doesn't have
    // it.
    if (isBlockedMember(key)) throw unavailable(`Property '${key}'`, property)
    usedKeys.add(key)
    // A missing key gives undefined, which lets a default in the nested pattern apply.
    declarePattern(machine, property.value, value[key], mutable, property)
  }
}

function nameOf(property: AssignmentProperty) {
  const { computed, key } = property
  // A computed key can be an identifier too, but there it is a variable and not the name of the
  // member, so it must reach the error below.
  if (!computed && key.type === "Identifier") return key.name
  if (!computed && key.type === "Literal") return String(key.value)
  throw new InterpreterRuntimeError("Only named object destructuring properties are supported.", property)
}

function declareItems(machine: Machine, pattern: ArrayPattern, value: Value, mutable: boolean) {
  if (!Array.isArray(value)) throw new InterpreterRuntimeError("Array destructuring requires an array value.", pattern)
  // A hole is a null element that still takes up an index, so `[, b]` with `[1, 2]` binds `b` to
  // 2.
  for (const [index, element] of pattern.elements.entries()) {
    // A rest element is last by syntax, so returning skips nothing. For `[a, ...b]` with `[1, 2,
    // 3]` the index is 1 and `b` becomes `[2, 3]`. If the array is too short, `b` is empty.
    if (element?.type === "RestElement")
      return declarePattern(machine, element.argument, value.slice(index), mutable, element)
    if (element) declarePattern(machine, element, value[index], mutable, element)
  }
}

/** In the order of the source code. */
export function collectPatternNames(pattern: Pattern | null): string[] {
  // Null stands for a hole in an array pattern and gives no names, through the default case.
  switch (pattern?.type) {
    case "Identifier":
      return [pattern.name]
    case "AssignmentPattern":
      return collectPatternNames(pattern.left)
    case "RestElement":
      return collectPatternNames(pattern.argument)
    case "ArrayPattern":
      return pattern.elements.flatMap(collectPatternNames)
    case "ObjectPattern":
      // A property contributes the names in its value, not its key: `{ a: b }` gives `b`. A rest
      // element is passed on whole.
      return pattern.properties.flatMap((property) =>
        collectPatternNames(property.type === "Property" ? property.value : property)
      )
    default:
      return []
  }
}

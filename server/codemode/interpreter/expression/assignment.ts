// Assignments: `=`, compound operators such as `+=`, and `++` and `--`.

import type { AssignmentExpression, MemberExpression, Node, Pattern, UpdateExpression } from "acorn"
import { InterpreterRuntimeError, isBlockedMember } from "#server/codemode/diagnostic.ts"
import { coerceToNumber, uriArgument } from "#server/codemode/interpreter/builtin/coercion.ts"
import { urlWritableProperties } from "#server/codemode/interpreter/builtin/url.ts"
import type { Machine } from "#server/codemode/interpreter/evaluator.ts"
import { evaluateMember, isMethod, type Member, readMember } from "#server/codemode/interpreter/expression/member.ts"
import { applyBinaryOperator } from "#server/codemode/interpreter/expression/operator.ts"
import { getIdentifierValue, setIdentifierValue } from "#server/codemode/interpreter/scope.ts"
import { checkKeyCount, maxItems } from "#server/codemode/interpreter/size.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import {
  isDataObject,
  isNullish,
  rejectCircularInsertion,
  SandboxURL,
  type Value
} from "#server/codemode/interpreter/value.ts"

/** A variable or a member. */
interface Target {
  /**
   * Both functions work on an object, key or scope that is already resolved, so a read followed by
   * a write doesn't evaluate the target's expressions twice.
   */
  readonly read: () => Value
  readonly write: (value: Value) => Value
}

/**
 * Logical operators branch off first, because their right side may not run at all. For the others,
 * the right side runs before the target is resolved and read, so a compound operator sees changes
 * that the right side made to the target.
 */
export function evaluateAssignmentExpression(machine: Machine, node: AssignmentExpression): Value {
  const { operator, left } = node
  if (operator === "&&=" || operator === "||=" || operator === "??=") return evaluateLogicalAssignment(machine, node)
  // Unlike in JavaScript, the value is evaluated before the target.
  const right = machine.evaluateExpression(node.right)
  const target = targetOf(machine, left, "Assignment")
  if (operator === "=") return target.write(right)
  // Removing the last character gives the binary operator: `+=` becomes `+`, and `>>>=` becomes
  // `>>>`.
  return target.write(applyBinaryOperator(operator.slice(0, -1), target.read(), right, node))
}

function evaluateLogicalAssignment(machine: Machine, { operator, left, right }: AssignmentExpression) {
  const target = targetOf(machine, left, "Assignment")
  const current = target.read()
  // With a current value of 0, `&&=` is decided (false equals false) and returns 0 without a
  // write. `||=` is not (false differs from true), so it evaluates and writes the right side.
  // `??=` keeps 0, because 0 is not nullish.
  const isDecided = operator === "??=" ? !isNullish(current) : Boolean(current) === (operator === "||=")
  return isDecided ? current : target.write(machine.evaluateExpression(right))
}

/**
 * The postfix form returns the converted number rather than the stored value: for a variable that
 * holds the text "5", `x++` writes 6 and returns the number 5.
 */
export function evaluateUpdateExpression(machine: Machine, { operator, prefix, argument }: UpdateExpression) {
  const target = targetOf(machine, argument, "Update")
  const old = coerceToNumber(target.read())
  const updated = target.write(operator === "++" ? old + 1 : old - 1)
  return prefix ? updated : old
}

function targetOf(machine: Machine, node: Pattern | UpdateExpression["argument"], label: string): Target {
  // The assertion holds because JavaScript's grammar rejects an optional chain as a target, as in
  // `a?.b = 1`, so the member can't end early here.
  if (node.type === "MemberExpression") return memberTarget(evaluateMember(machine, node)!, node)
  if (node.type !== "Identifier")
    throw new InterpreterRuntimeError(`${label} target must be an Identifier or MemberExpression.`, node)
  // Captured once, so that the read and the write use the same scope even though the right side of
  // a logical assignment runs between them.
  const { scope } = machine
  return {
    read: () => getIdentifierValue(scope, node.name, node),
    write: (value) => setIdentifierValue(scope, node.name, value, node)
  }
}

/**
 * Chooses the target by the kind of object. Checks made here throw before anything is read or
 * written, while checks that depend on the new value wait until `write`. Arrays come first, which
 * keeps numeric keys as numbers.
 */
function memberTarget({ object, key }: Member, node: MemberExpression): Target {
  if (Array.isArray(object)) return itemTarget(object, key, node)
  const name = String(key)
  if (isNullish(object)) {
    const message = `Cannot set properties of ${object} (setting '${name}').`
    throw new InterpreterRuntimeError(message, node).withType("TypeError")
  }
  if (object instanceof SandboxURL) return urlTarget(object, name, node)
  if (!isDataObject(object)) throw new InterpreterRuntimeError("Only data fields may be assigned in CodeMode.", node)
  if (isBlockedMember(name)) throw unavailable(`Property '${name}'`, node)
  return {
    read: () => object[name],
    write: (value) => {
      // The checks come before the store, so an assignment that they reject leaves the object as
      // it was.
      rejectCircularInsertion(object, value, "Object assignment result", node)
      // Counting the keys is slow, so it happens only about once in 65,000 writes.
      if (Math.random() < 2 ** -16) checkKeyCount(Object.keys(object).length, node)
      return (object[name] = value)
    }
  }
}

function itemTarget(array: Value[], key: string | number, node: Node): Target {
  if (key === "length") throw new InterpreterRuntimeError("Array length cannot be assigned in CodeMode.", node)
  if (typeof key === "string" && isMethod(array, key))
    throw new InterpreterRuntimeError("Array methods cannot be assigned in CodeMode.", node)
  // A key that is no number becomes NaN. Reading at NaN or -1 gives undefined, and the index is
  // checked only on a write, so `a[-1] += 1` reads undefined first and then throws.
  const index = Number(key)
  return {
    read: () => array[index],
    write: (value) => {
      if (!Number.isInteger(index) || index < 0)
        throw invalid("Array assignment index must be a non-negative integer.", node)
      // Writing past the end of an array extends it to index + 1 items. The highest index allowed
      // is maxItems - 1, which gives a length of exactly maxItems.
      if (index >= maxItems) throw invalid(`Array assignment index must be below ${maxItems}.`, node)
      rejectCircularInsertion(array, value, "Array assignment result", node)
      return (array[index] = value)
    }
  }
}

function urlTarget(receiver: SandboxURL, name: string, node: Node): Target {
  const { url } = receiver
  return {
    read: () => readMember({ object: receiver, key: name }, node),
    write: (value) => {
      if (!urlWritableProperties.has(name))
        throw new InterpreterRuntimeError(`URL.${name} is read-only.`, node).withType("TypeError")
      // The conversion is outside of the `try`, so an error of its own isn't replaced by the
      // message about an invalid value.
      const text = uriArgument(value, `URL.${name} value`)
      try {
        // The cast only satisfies the compiler; the name can be any of the writable properties. A
        // setter can throw, as `href` does for text that is not a URL.
        url[name as "href"] = text
      } catch {
        throw new InterpreterRuntimeError(`URL.${name} received an invalid value.`, node).withType("TypeError")
      }
      // As in JavaScript, the assignment results in the value that was assigned, not in its text
      // or in the normalized URL part.
      return value
    }
  }
}

const invalid = (message: string, node: Node) => new InterpreterRuntimeError(message, node, "InvalidDataValue")

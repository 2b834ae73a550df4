/*
 * Evaluates one expression node by its type, either here or through the function for that kind of
 * syntax. Nested expressions go back through the machine, which also supplies the current scope
 * and the tool calls. Member and call nodes may return the shortCircuit marker, which passes up
 * through the rest of an optional chain until the enclosing ChainExpression turns it into
 * undefined. Node types without a case throw.
 */
import type { Expression, LogicalExpression, PrivateIdentifier, Super, UnaryExpression } from "acorn"
import { evaluateNewExpression } from "#server/codemode/interpreter/builtin/construct.ts"
import type { Machine } from "#server/codemode/interpreter/evaluator.ts"
import {
  evaluateAssignmentExpression,
  evaluateUpdateExpression
} from "#server/codemode/interpreter/expression/assignment.ts"
import { evaluateCallExpression } from "#server/codemode/interpreter/expression/call.ts"
import {
  evaluateArrayExpression,
  evaluateLiteral,
  evaluateObjectExpression,
  evaluateTemplateLiteral
} from "#server/codemode/interpreter/expression/literal.ts"
import { evaluateMember, readMember, shortCircuit } from "#server/codemode/interpreter/expression/member.ts"
import { applyBinaryOperator, applyUnaryOperator } from "#server/codemode/interpreter/expression/operator.ts"
import { createFunction } from "#server/codemode/interpreter/function.ts"
import { getIdentifierValue, resolveBinding } from "#server/codemode/interpreter/scope.ts"
import { unsupportedSyntax } from "#server/codemode/interpreter/unsupported.ts"
import { isNullish, SandboxPromise, type Value } from "#server/codemode/interpreter/value.ts"

export function evaluateExpression(machine: Machine, node: Expression | Super | PrivateIdentifier): Value {
  switch (node.type) {
    case "Literal":
      return evaluateLiteral(node)
    case "Identifier":
      return getIdentifierValue(machine.scope, node.name, node)
    case "ArrowFunctionExpression":
    case "FunctionExpression":
      // The function receives the scope that is current now, where it is written, and not the
      // scope of its later callers.
      return createFunction(machine.scope, node)
    case "ConditionalExpression":
      // Just one of the branches is evaluated, so side effects in the other don't happen.
      return machine.evaluateExpression(machine.evaluateExpression(node.test) ? node.consequent : node.alternate)
    case "LogicalExpression":
      return evaluateLogicalExpression(machine, node)
    case "BinaryExpression": {
      // Stored first to fix the order: the left operand runs completely before the right one.
      const left = machine.evaluateExpression(node.left)
      return applyBinaryOperator(node.operator, left, machine.evaluateExpression(node.right), node)
    }
    case "UnaryExpression":
      return evaluateUnaryExpression(machine, node)
    case "AssignmentExpression":
      return evaluateAssignmentExpression(machine, node)
    case "UpdateExpression":
      return evaluateUpdateExpression(machine, node)
    case "MemberExpression": {
      const member = evaluateMember(machine, node)
      return member ? readMember(member, node) : shortCircuit
    }
    case "ChainExpression": {
      const value = machine.evaluateExpression(node.expression)
      // The parser wraps a whole chain in one such node. In `a?.b.c` with a null `a`, `a?.b` gives
      // the marker and `.c` passes it on, so the result is undefined. In `(a?.b).c`, the chain
      // ends at the parenthesis, and reading `c` of undefined throws.
      return value === shortCircuit ? undefined : value
    }
    case "CallExpression":
      return evaluateCallExpression(machine, node)
    case "NewExpression":
      return evaluateNewExpression(machine, node)
    case "ObjectExpression":
      return evaluateObjectExpression(machine, node)
    case "ArrayExpression":
      return evaluateArrayExpression(machine, node)
    case "TemplateLiteral":
      return evaluateTemplateLiteral(machine, node)
    case "AwaitExpression": {
      const value = machine.evaluateExpression(node.argument)
      // Awaiting anything but a promise returns the value unchanged.
      return value instanceof SandboxPromise ? machine.calls.waitForValue(value, node) : value
    }
    // Super and PrivateIdentifier are in the parameter type but have no case, so they end here
    // too.
    default:
      throw unsupportedSyntax(node)
  }
}

function evaluateLogicalExpression(machine: Machine, { operator, left, right }: LogicalExpression): Value {
  const value = machine.evaluateExpression(left)
  // `0 || 5` compares false with true, is undecided and gives 5. `0 && f()` compares false with
  // false, so it gives 0 and `f` doesn't run. `0 ?? 5` gives 0, since only null and undefined
  // count as missing.
  const isDecided = operator === "??" ? !isNullish(value) : Boolean(value) === (operator === "||")
  return isDecided ? value : machine.evaluateExpression(right)
}

function evaluateUnaryExpression(machine: Machine, node: UnaryExpression) {
  const { operator, argument } = node
  // This has to be checked before the argument is evaluated, because JavaScript allows `typeof` on
  // an undeclared name. It covers a bare name only: `typeof missing.x` evaluates `missing` in the
  // usual way.
  if (operator === "typeof" && argument.type === "Identifier" && !resolveBinding(machine.scope, argument.name))
    return "undefined"
  return applyUnaryOperator(operator, machine.evaluateExpression(argument), node)
}

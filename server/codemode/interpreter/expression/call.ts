// Calls of functions, methods and tools.

import type { CallExpression, Expression, SpreadElement } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { invokeCoercion, invokeUriFunction } from "#server/codemode/interpreter/builtin/coercion.ts"
import { invokeConsole } from "#server/codemode/interpreter/builtin/console.ts"
import { constructError } from "#server/codemode/interpreter/builtin/construct.ts"
import { invokeGlobalMethod, invokeIntrinsic } from "#server/codemode/interpreter/builtin/dispatch.ts"
import { invokePromiseMethod } from "#server/codemode/interpreter/builtin/promise.ts"
import { appendSpread } from "#server/codemode/interpreter/callback.ts"
import type { Evaluator, Machine } from "#server/codemode/interpreter/evaluator.ts"
import { evaluateMember, readMember, shortCircuit } from "#server/codemode/interpreter/expression/member.ts"
import {
  CodeModeFunction,
  CoercionFunction,
  ErrorConstructorReference,
  GlobalMethodReference,
  IntrinsicReference,
  isNullish,
  isSandboxValue,
  PromiseMethodReference,
  ToolReference,
  UriFunction,
  type Value
} from "#server/codemode/interpreter/value.ts"

/**
 * The callee comes before the arguments. If the chain has ended, the arguments are not evaluated:
 * in `a?.b(f())` with a null `a`, `f` doesn't run. Returning the marker instead of undefined makes
 * the enclosing members and calls of the same chain stop too.
 */
export function evaluateCallExpression(machine: Machine, node: CallExpression): Value {
  const callee = evaluateCallee(machine, node)
  if (callee === shortCircuit || (node.optional && isNullish(callee))) return shortCircuit
  return call(machine, callee, evaluateCallArguments(machine, node.arguments), node)
}

/**
 * Returns no separate receiver. A built-in method is read as an IntrinsicReference, which carries
 * the object it belongs to.
 */
function evaluateCallee(machine: Machine, { callee, optional }: CallExpression) {
  if (callee.type !== "MemberExpression") return machine.evaluateExpression(callee)
  const member = evaluateMember(machine, callee)
  if (!member) return shortCircuit
  const value = readMember(member, callee)
  // For `a.b?.()`, a missing member has to stay undefined, so that the caller ends the chain
  // instead of calling it.
  if (value !== undefined || optional) return value
  // Calling this reference throws an error that names the missing method.
  const { object, key } = member
  // True for arrays, sandbox values and primitives such as text: `"a".foo()` gets a reference that
  // names `foo`. For a plain object, `({}).foo()` yields undefined, which ends in the general
  // error of `call`.
  const hasMethods = Array.isArray(object) || isSandboxValue(object) || !["object", "undefined"].includes(typeof object)
  return hasMethods ? new IntrinsicReference(object, String(key)) : undefined
}

export function evaluateCallArguments(evaluator: Evaluator, nodes: readonly (Expression | SpreadElement)[]) {
  const args: Value[] = []
  for (const node of nodes) {
    if (node.type === "SpreadElement") appendSpread(args, evaluator, node, "Spread arguments require")
    else args.push(evaluator.evaluateExpression(node))
  }
  return args
}

/**
 * Selects the handler by the class of the callee. Plain data, undefined included, matches none of
 * them and reaches the error at the end.
 */
function call(machine: Machine, callee: Value, args: Value[], node: CallExpression): Value {
  if (callee instanceof CodeModeFunction) return machine.invokeFunction(callee, args)
  if (callee instanceof IntrinsicReference) return invokeIntrinsic(machine, callee, args, node)
  if (callee instanceof GlobalMethodReference) return callStatic(machine, callee, args, node)
  if (callee instanceof ToolReference) {
    // The path has one entry for each member read: `tools.a.b` has the path `a`, `b`, and `tools`
    // itself has an empty one. Waiting is separate from starting: it happens when the script
    // awaits the promise.
    if (callee.path.length > 0) return machine.calls.start(callee.path, args)
    throw new InterpreterRuntimeError("The tools root is not callable.", node.callee)
  }
  if (callee instanceof PromiseMethodReference) return invokePromiseMethod(machine.calls, callee, args, node)
  if (callee instanceof CoercionFunction) return invokeCoercion(callee, args, node)
  if (callee instanceof UriFunction) return invokeUriFunction(callee, args, node)
  // Covers an error type called without `new`, as in `Error("x")`. Arguments after the first are
  // not used.
  if (callee instanceof ErrorConstructorReference) return constructError(callee.name, args[0])
  throw new InterpreterRuntimeError("Only tools are callable in CodeMode.", node.callee)
}

function callStatic(machine: Machine, callee: GlobalMethodReference, args: Value[], node: CallExpression): Value {
  const { namespace, name } = callee
  // Has to come before the check for tool references and the bounding of the result, neither of
  // which applies to console calls.
  if (namespace === "console") return invokeConsole(machine.server, name, args, node)
  const [first] = args
  // A tool reference holds a path and no members, so the general method would find no tool names
  // in it. The server supplies the names under that path for `keys`, and the other methods of
  // Object throw.
  if (namespace === "Object" && first instanceof ToolReference) {
    if (name === "keys") return machine.server.toolKeys(first.path)
    throw new InterpreterRuntimeError(
      `Object.${name}(...) cannot read tool references: they are not plain data. Use Object.keys(tools) for names, ` +
        "or tools.$codemode.search({ query }) for signatures.",
      node,
      "InvalidDataValue"
    )
  }
  // The label names the call in messages, for example `JSON.parse result`.
  return boundedData(invokeGlobalMethod(callee, args, node), `${namespace}.${name} result`)
}

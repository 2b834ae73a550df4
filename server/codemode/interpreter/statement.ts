/*
 * Runs a script's statements by walking their syntax tree. Each statement yields a completion:
 * "none" means go on with the next one, while a break, continue or return is handed up through the
 * blocks until a construct that handles it takes it. Errors travel separately, as exceptions of
 * the host. Blocks, switches and catch clauses replace `machine.scope` while they run, and
 * declarations go into whatever scope is current. Nested statements go back through the machine.
 */
import type {
  BlockStatement,
  CatchClause,
  Expression,
  Node,
  Statement,
  SwitchStatement,
  TryStatement,
  VariableDeclaration
} from "acorn"
import { InterpreterRuntimeError, ProgramThrow } from "#server/codemode/diagnostic.ts"
import { type Completion, type Machine, ReturnCompletion } from "#server/codemode/interpreter/evaluator.ts"
import { createFunction } from "#server/codemode/interpreter/function.ts"
import {
  evaluateDoWhile,
  evaluateFor,
  evaluateForIn,
  evaluateForOf,
  evaluateWhile
} from "#server/codemode/interpreter/loop.ts"
import { declarePattern } from "#server/codemode/interpreter/pattern.ts"
import { declare, runInScope } from "#server/codemode/interpreter/scope.ts"
import { unsupportedSyntax } from "#server/codemode/interpreter/unsupported.ts"
import { containsOpaqueReference } from "#server/codemode/interpreter/value.ts"
import { caughtErrorValue } from "#server/codemode/normalize.ts"

export function evaluateStatement(machine: Machine, node: Statement): Completion {
  switch (node.type) {
    case "ExpressionStatement":
      // Only expression statements set this, so a declaration after one leaves the earlier value
      // in place.
      machine.lastValue = machine.evaluateExpression(node.expression)
      return "none"
    case "VariableDeclaration":
      declareVariables(machine, node)
      return "none"
    case "ReturnStatement":
      // The wrapper keeps a returned value apart from the other completions, even if a script
      // returns the string "none".
      return new ReturnCompletion(node.argument ? machine.evaluateExpression(node.argument) : undefined)
    case "BlockStatement":
      return evaluateBlock(machine, node)
    case "IfStatement":
      if (machine.evaluateExpression(node.test)) return machine.evaluateStatement(node.consequent)
      return node.alternate ? machine.evaluateStatement(node.alternate) : "none"
    case "SwitchStatement":
      return evaluateSwitch(machine, node)
    case "WhileStatement":
      return evaluateWhile(machine, node)
    case "DoWhileStatement":
      return evaluateDoWhile(machine, node)
    case "ForStatement":
      return evaluateFor(machine, node)
    case "ForOfStatement":
      return evaluateForOf(machine, node)
    case "ForInStatement":
      return evaluateForIn(machine, node)
    case "TryStatement":
      return evaluateTry(machine, node)
    case "BreakStatement":
      // Labelled statements end in the default case as unsupported, so a completion needs no
      // target: it belongs to the nearest construct that handles it.
      return "break"
    case "ContinueStatement":
      return "continue"
    case "ThrowStatement":
      // The wrapper lets a script throw any value, including undefined, and carries it as a host
      // exception to the nearest try statement.
      throw new ProgramThrow(machine.evaluateExpression(node.argument))
    case "EmptyStatement":
    case "FunctionDeclaration": // already declared at the start of its block
      return "none"
    default:
      throw unsupportedSyntax(node)
  }
}

const evaluateBlock = (machine: Machine, { body }: BlockStatement) =>
  runInScope(machine, () => {
    // Must come before the first statement, so that a script can call a function that is defined
    // further down in the block.
    hoistFunctions(machine, body)
    for (const statement of body) {
      const completion = machine.evaluateStatement(statement)
      if (completion !== "none") return completion
    }
    return "none"
  })

/**
 * The scope of the statements must already be current, because each function is declared in it and
 * also keeps it as its enclosing scope. Two functions of the same name in one scope are an error.
 */
export function hoistFunctions(machine: Machine, statements: readonly { type: string }[]) {
  for (const node of statements as readonly Statement[]) {
    if (node.type === "FunctionDeclaration")
      declare(machine.scope, node.id.name, createFunction(machine.scope, node), true, node)
  }
}

/** Unlike in JavaScript, `var` is limited to its block. */
function declareVariables(machine: Machine, { declarations, kind }: VariableDeclaration) {
  for (const node of declarations) {
    // Each declarator is bound before the next is evaluated, so `let a = 1, b = a` works. Without
    // an initializer the value is undefined.
    const value = node.init ? machine.evaluateExpression(node.init) : undefined
    declarePattern(machine, node.id, value, kind !== "const", node)
  }
}

/**
 * All cases share one scope, so a variable declared in one case is visible in those that it falls
 * through to.
 */
const evaluateSwitch = (machine: Machine, node: SwitchStatement): Completion =>
  runInScope(machine, () => {
    const { cases } = node
    const discriminant = evaluateData(machine, node.discriminant, "Switch discriminants", node)
    // Tests run in order and stop at the first match, so later ones have no side effects. The
    // default clause has no test and is passed over here. Comparison is strict: 1 doesn't match
    // "1", and an array matches only itself.
    const matching = cases.findIndex(
      ({ test }) => test && evaluateData(machine, test, "Switch case values", test) === discriminant
    )
    // The default clause is used only once all tests have failed, even if it stands before other
    // cases.
    const start = matching === -1 ? cases.findIndex(({ test }) => !test) : matching
    if (start === -1) return "none"

    // Joining the statements from the start onwards gives fall-through. With the cases 1, 2 and
    // default, the value 2 starts at index 1 and also runs the default clause, unless a break
    // comes first.
    for (const statement of cases.slice(start).flatMap(({ consequent }) => consequent)) {
      const completion = machine.evaluateStatement(statement)
      // A break ends here, but a continue or return is meant for an enclosing loop or function.
      if (completion !== "none") return completion === "break" ? "none" : completion
    }
    return "none"
  })

function evaluateData(machine: Machine, expression: Expression, label: string, node: Node) {
  const value = machine.evaluateExpression(expression)
  // The check goes into arrays and data objects, so an array that holds a function is rejected
  // too. Dates and maps pass.
  if (!containsOpaqueReference(value)) return value
  throw new InterpreterRuntimeError(`${label} must be data values in CodeMode.`, node, "InvalidDataValue")
}

/** If a script is stopped from outside, its thread ends, and no catch or finally clause runs. */
function evaluateTry(machine: Machine, { block, handler, finalizer }: TryStatement): Completion {
  // The outcome of the try block or its catch clause is held back, be it a completion or an error,
  // so that the finally clause runs first in either case.
  const getCompletion = captureResult(() => {
    try {
      return machine.evaluateStatement(block)
    } catch (failure) {
      if (!handler) throw failure
      return evaluateCatch(machine, handler, failure)
    }
  })
  const last = finalizer ? machine.evaluateStatement(finalizer) : "none"
  // A finally clause that ends with its own completion wins: `try { return 1 } finally { return 2
  // }` returns 2. A held-back error is then dropped, because only getCompletion would throw it. If
  // the finally clause itself throws, that error replaces the held-back outcome.
  return last === "none" ? getCompletion() : last
}

/** Returns a function that returns the result, or throws the error. */
function captureResult<Result>(work: () => Result) {
  try {
    const result = work()
    return () => result
  } catch (failure) {
    return () => {
      throw failure
    }
  }
}

const evaluateCatch = (machine: Machine, { param, body }: CatchClause, failure: unknown) =>
  runInScope(machine, () => {
    // The parameter may be a pattern. If destructuring fails, the error leaves the catch clause
    // like one from its body, and the finally clause still runs.
    if (param) declarePattern(machine, param, caughtErrorValue(failure), true, param)
    return machine.evaluateStatement(body)
  })

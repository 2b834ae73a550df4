/*
 * Dispatches each statement of a script by its syntax type and reports how it ended. Blocks and
 * variable declarations are handled here, while loops, switches and try statements have their own
 * modules, which get the machine to run nested statements. A completion other than "none" stops
 * the enclosing block and moves outwards, whereas a thrown value leaves as an exception.
 * Declarations write to the machine's current scope, so a block enters its own scope before it
 * hoists functions and runs its body.
 */
import type { BlockStatement, Statement, VariableDeclaration } from "acorn"
import { ProgramThrow } from "#server/codemode/diagnostic.ts"
import { type Completion, type Machine, Returned } from "#server/codemode/interpreter/evaluator.ts"
import { createFunction } from "#server/codemode/interpreter/function.ts"
import { declarePattern } from "#server/codemode/interpreter/pattern.ts"
import { declare, inScope } from "#server/codemode/interpreter/scope.ts"
import {
  evaluateDoWhile,
  evaluateFor,
  evaluateForIn,
  evaluateForOf,
  evaluateWhile
} from "#server/codemode/interpreter/statement/loop.ts"
import { evaluateSwitch } from "#server/codemode/interpreter/statement/switch.ts"
import { evaluateTry } from "#server/codemode/interpreter/statement/try.ts"
import { unsupportedSyntax } from "#server/codemode/interpreter/unsupported.ts"

export function evaluateStatement(machine: Machine, node: Statement): Completion {
  switch (node.type) {
    case "ExpressionStatement":
      // Keeps the value of the latest expression statement on the machine, since the completion
      // itself doesn't carry it.
      machine.lastValue = machine.evaluateExpression(node.expression)
      return "none"
    case "VariableDeclaration":
      declareVariables(machine, node)
      return "none"
    case "ReturnStatement":
      // A bare `return` gives undefined, but still a Returned object, so that enclosing blocks
      // stop.
      return new Returned(node.argument ? machine.evaluateExpression(node.argument) : undefined)
    case "BlockStatement":
      return evaluateBlock(machine, node)
    case "IfStatement":
      // The test follows the host's truthiness: 0, "", null and NaN choose the else branch, while
      // an empty array or object counts as true.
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
      return "break"
    case "ContinueStatement":
      return "continue"
    case "ThrowStatement":
      // The argument is evaluated first, so an error in it is thrown in place of the intended
      // value.
      throw new ProgramThrow(machine.evaluateExpression(node.argument))
    case "EmptyStatement":
    case "FunctionDeclaration": // already declared at the start of its block
      return "none"
    default:
      throw unsupportedSyntax(node)
  }
}

const evaluateBlock = (machine: Machine, { body }: BlockStatement) =>
  inScope(machine, () => {
    // Function declarations do nothing when the loop below reaches them, so this is the step that
    // makes them callable.
    hoistFunctions(machine, body)
    for (const statement of body) {
      const completion = machine.evaluateStatement(statement)
      // Skips the rest of the block. For example, a break inside an if block passes through here
      // on its way to the loop.
      if (completion !== "none") return completion
    }
    return "none"
  })

export function hoistFunctions(machine: Machine, statements: readonly { type: string }[]) {
  for (const node of statements as readonly Statement[]) {
    if (node.type === "FunctionDeclaration")
      declare(machine.scope, node.id.name, createFunction(machine.scope, node), true, node)
  }
}

/** Unlike in JavaScript, `var` is limited to its block. */
function declareVariables(machine: Machine, { declarations, kind }: VariableDeclaration) {
  for (const node of declarations) {
    const value = node.init ? machine.evaluateExpression(node.init) : undefined
    // Only `const` makes the names immutable. The flag applies to all names of a pattern, so
    // `const { a, b } = c` fixes both.
    declarePattern(machine, node.id, value, kind !== "const", node)
  }
}

/*
 * Evaluates the loop statements. Each evaluator runs the body through the machine and gets a
 * completion back: "none" and "continue" go on, "break" ends this loop, and a return is passed up
 * to the caller. `for` keeps one scope for its head and may give each iteration a copy, while
 * `for...of` and `for...in` turn their right side into a list and share one loop that opens a
 * scope for each item. The scope in use is held by the machine, so the variables have to be bound
 * inside `runInScope`.
 */
import type { DoWhileStatement, ForInStatement, ForOfStatement, ForStatement, WhileStatement } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { indexKeys } from "#server/codemode/interpreter/builtin/object.ts"
import { spreadItems } from "#server/codemode/interpreter/callback.ts"
import type { Completion, Machine } from "#server/codemode/interpreter/evaluator.ts"
import { declarePattern } from "#server/codemode/interpreter/pattern.ts"
import { runInScope, setIdentifierValue } from "#server/codemode/interpreter/scope.ts"
import { isDataObject, Scope, ToolReference, type Value } from "#server/codemode/interpreter/value.ts"

export function evaluateWhile(machine: Machine, { test, body }: WhileStatement): Completion {
  while (machine.evaluateExpression(test)) {
    const completion = machine.evaluateStatement(body)
    if (endsLoop(completion)) return completionAfterLoop(completion)
  }
  return "none"
}

export function evaluateDoWhile(machine: Machine, { test, body }: DoWhileStatement): Completion {
  do {
    const completion = machine.evaluateStatement(body)
    if (endsLoop(completion)) return completionAfterLoop(completion)
  } while (machine.evaluateExpression(test))
  return "none"
}

/**
 * What remains is "break" or a return.
 */
const endsLoop = (completion: Completion) => completion !== "none" && completion !== "continue"
/**
 * A "break" is used up here; passed on, it would end the enclosing loop too.
 */
const completionAfterLoop = (completion: Completion) => (completion === "break" ? "none" : completion)

export const evaluateFor = (machine: Machine, { init, test, update, body }: ForStatement): Completion =>
  runInScope(machine, () => {
    if (init?.type === "VariableDeclaration") machine.evaluateStatement(init)
    else if (init) machine.evaluateExpression(init)
    const loopScope = machine.scope
    // Functions in the body capture the variables of their own iteration, so these are copied. Without functions,
    // nothing can observe the difference.
    const isCopied = init?.type === "VariableDeclaration" && init.kind !== "var" && containsFunction(body)

    while (!test || machine.evaluateExpression(test)) {
      // With `let i` and a body that pushes `() => i`, the three functions give 0, 1 and 2. With
      // `var` they share one binding and give 3 each.
      const iterationScope = isCopied ? copyBindings(loopScope, new Scope(loopScope)) : loopScope
      const completion = runInScope(machine, () => machine.evaluateStatement(body), iterationScope)
      if (endsLoop(completion)) return completionAfterLoop(completion)
      // Changes that the body made to the variable must reach the test and the update. Copying
      // before the update matters: `i++` then changes the loop's binding, and a function from this
      // iteration keeps its own value.
      if (isCopied) copyBindings(iterationScope, loopScope)
      if (update) machine.evaluateExpression(update)
    }
    return "none"
  })

/**
 * Copies in both directions, so `to` may already have these names. Mutability is carried along,
 * which keeps a `const` constant.
 */
function copyBindings(from: Scope, to: Scope) {
  for (const [name, { value, mutable }] of from.bindings) to.bind(name, value, mutable)
  return to
}

/**
 * An inner loop asks again about the same body each time the outer loop reaches it. Weak keys let
 * the syntax tree be freed after its run.
 */
const containsFunctionCache = new WeakMap<object, boolean>()

function containsFunction(node: object): boolean {
  // The pattern matches declarations, function expressions and arrow functions alike. Other nodes
  // and arrays are searched through their values, which ends only because the tree has no links
  // back to parents.
  const result =
    containsFunctionCache.get(node) ??
    (("type" in node && /Function/.test(String(node.type))) ||
      Object.values(node).some((child) => typeof child === "object" && child !== null && containsFunction(child)))
  containsFunctionCache.set(node, result)
  return result
}

export function evaluateForOf(machine: Machine, node: ForOfStatement): Completion {
  if (node.await) throw new InterpreterRuntimeError("for await...of is not supported.", node)
  // Arrays are not copied, so that items which the body adds are visited too.
  const value = machine.evaluateExpression(node.right)
  // Strings are split by code point, so 'a𝒳' gives two items.
  const items = Array.isArray(value) ? value : spreadItems(value)
  if (!items)
    throw new InterpreterRuntimeError("for...of requires an array, string, Map, or Set value in CodeMode.", node)
  return runLoop(machine, node, items, "for...of")
}

export function evaluateForIn(machine: Machine, node: ForInStatement): Completion {
  const keys = enumerableKeys(machine, machine.evaluateExpression(node.right))
  if (keys) return runLoop(machine, node, keys, "for...in")
  throw new InterpreterRuntimeError(
    "for...in requires a plain object, array, or tools reference in CodeMode. " +
      "Use for...of for arrays/strings/Maps/Sets, or Object.keys(value) for a key list.",
    node
  )
}

function runLoop(machine: Machine, node: ForOfStatement | ForInStatement, items: Value[], loop: string): Completion {
  // Made before the first item, so an unsupported left side is an error even if the list is empty.
  const bind = makeBinder(machine, node, loop)
  // The list is read while the loop runs: for [1], a body that pushes `x + 1` while `x < 4` visits
  // 1, 2, 3 and 4.
  for (const item of items) {
    const completion = runInScope(machine, () => {
      bind(item)
      return machine.evaluateStatement(node.body)
    })
    if (endsLoop(completion)) return completionAfterLoop(completion)
  }
  return "none"
}

function makeBinder(machine: Machine, { left }: ForOfStatement | ForInStatement, loop: string) {
  // Without a declaration, the item is assigned to a variable that already exists. The scope is
  // read at each call, when it is the one of the current item.
  if (left.type === "Identifier") return (item: Value) => setIdentifierValue(machine.scope, left.name, item, left)
  if (left.type !== "VariableDeclaration") throw new InterpreterRuntimeError(`Unsupported ${loop} binding.`, left)
  const [declared, ...others] = left.declarations
  if (!declared || others.length > 0) throw new InterpreterRuntimeError(`${loop} supports one declared binding.`, left)
  return (item: Value) => declarePattern(machine, declared.id, item, left.kind !== "const", left)
}

/** Returns undefined if the value has no keys. */
function enumerableKeys({ server }: Machine, value: Value) {
  if (value instanceof ToolReference) return server.toolKeys(value.path)
  // Keys are strings, also for arrays, so the loop variable of `for...in` over a list is "0" and
  // not 0.
  if (Array.isArray(value)) return indexKeys(value)
  return isDataObject(value) ? Object.keys(value) : undefined
}

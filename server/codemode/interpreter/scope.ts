// Declares, reads and assigns variables.

import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { type Binding, Scope, type Value } from "#server/codemode/interpreter/value.ts"

export function declare(scope: Scope, name: string, value: Value, mutable: boolean, node: Node) {
  // Only this scope is checked, so an inner scope can shadow an outer name. A binding without a
  // value yet, such as a parameter, may be declared and is then replaced.
  if (scope.bindings.get(name)?.initialized)
    throw new InterpreterRuntimeError(`Identifier '${name}' has already been declared.`, node)
  scope.bind(name, value, mutable)
}

export function resolveBinding(scope: Scope, name: string): Binding | undefined {
  for (let current: Scope | undefined = scope; current; current = current.parent) {
    const binding = current.bindings.get(name)
    // The nearest binding wins even if it has no value yet, so reading it fails instead of finding
    // an outer variable of the same name. The binding itself is returned, so an assignment is seen
    // by all functions that share the scope.
    if (binding) return binding
  }
  return undefined
}

export function getIdentifierValue(scope: Scope, name: string, node: Node) {
  const binding = resolveBinding(scope, name) ?? throwUnknownIdentifier(name, node)
  if (binding.initialized) return binding.value
  throw new InterpreterRuntimeError(`Cannot access '${name}' before initialization.`, node).withType("ReferenceError")
}

export function setIdentifierValue(scope: Scope, name: string, value: Value, node: Node) {
  const binding = resolveBinding(scope, name) ?? throwUnknownIdentifier(name, node)
  if (!binding.mutable)
    throw new InterpreterRuntimeError(`Cannot assign to constant '${name}'.`, node).withType("TypeError")
  binding.value = value
  return value
}

function throwUnknownIdentifier(name: string, node: Node): never {
  throw new InterpreterRuntimeError(`Unknown identifier '${name}'.`, node).withType("ReferenceError")
}

/** Runs `work` in a new scope inside the current one. */
export function runInScope<Result>(machine: { scope: Scope }, work: () => Result, scope = new Scope(machine.scope)) {
  // The default scope is created before the switch, so its parent is the caller's scope. `work`
  // must finish synchronously, because the outer scope is back as soon as it returns.
  const outer = machine.scope
  machine.scope = scope
  try {
    return work()
  } finally {
    // Also needed after an error: a script can catch it and go on, and must then see the variables
    // of the outer scope again.
    machine.scope = outer
  }
}

/*
 * Converts a failure into a value for the script: what the script threw comes back unchanged, and
 * other failures become error values.
 */
import { InterpreterRuntimeError, ProgramThrow } from "#server/codemode/diagnostic.ts"
import { createErrorValue, errorNames, type Value } from "#server/codemode/interpreter/value.ts"
import { normalizeError } from "#server/codemode/normalize.ts"

/** Returns the value that a catch clause of the script receives. */
export function caughtErrorValue(failure: unknown): Value {
  if (failure instanceof ProgramThrow) return failure.value as Value
  if (failure instanceof InterpreterRuntimeError) return createErrorValue(failure.name, failure.message)
  // Only names in `errorNames` are kept; other failures are called "Error".
  const type = errorNames.find((name) => failure instanceof Error && failure.name === name)
  return createErrorValue(type ?? "Error", normalizeError(failure).message)
}

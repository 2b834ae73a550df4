/*
 * Builds a new scope without a parent and fills it with the names that a script finds already
 * defined: the tool root, the Promise namespace, three constants, and one object for each listed
 * namespace, coercion, URI and error name.
 */
import {
  coercionNames,
  CoercionFunction,
  ErrorConstructorReference,
  errorNames,
  GlobalNamespace,
  namespaceNames,
  PromiseNamespace,
  Scope,
  ToolReference,
  UriFunction,
  uriNames,
  type Value
} from "#server/codemode/interpreter/value.ts"

/** Creates the scope with all global names. Scripts can't assign to them. */
export function globalScope() {
  const scope = new Scope()
  const values: [string, Value][] = [
    ["tools", new ToolReference([])],
    ["Promise", new PromiseNamespace()],
    ["undefined", undefined],
    ["NaN", NaN],
    ["Infinity", Infinity],
    ...namespaceNames.map((name): [string, Value] => [name, new GlobalNamespace(name)]),
    ...coercionNames.map((name): [string, Value] => [name, new CoercionFunction(name)]),
    ...uriNames.map((name): [string, Value] => [name, new UriFunction(name)]),
    ...errorNames.map((name): [string, Value] => [name, new ErrorConstructorReference(name)])
  ]
  // The `false` makes each binding constant, so a script's `undefined = 1` fails and leaves the
  // name as it was.
  for (const [name, value] of values) scope.bind(name, value, false)
  return scope
}

/*
 * Builds the `URLSearchParams` objects of a script and runs their methods on the host object
 * inside. `contentOf` reduces the many accepted sources to what the host constructor takes. A
 * method call first checks the number of arguments, then converts the ones it needs, and then
 * reads or changes the wrapped `params` in place. Where JavaScript returns an iterator, the script
 * gets an array.
 */
import type { Node } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { coerceToString, uriArgument } from "#server/codemode/interpreter/builtin/coercion.ts"
import { applyCollectionCallback } from "#server/codemode/interpreter/callback.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { checkItemCount } from "#server/codemode/interpreter/size.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import {
  isDataObject,
  isSandboxValue,
  SandboxMap,
  SandboxURLSearchParams,
  type Value
} from "#server/codemode/interpreter/value.ts"

export const constructURLSearchParams = (source: Value, node: Node) =>
  new SandboxURLSearchParams(new URLSearchParams(contentOf(source, node)))

function contentOf(source: Value, node: Node): ConstructorParameters<typeof URLSearchParams>[0] {
  if (source === undefined) return undefined
  if (source === null || typeof source !== "object") return uriArgument(source, "new URLSearchParams input")
  // The host constructor copies the pairs, so later changes to one object don't show in the other.
  if (source instanceof SandboxURLSearchParams) return source.params
  // Spreading a map gives [key, value] arrays, which pass the same check as pairs written by the
  // script.
  if (source instanceof SandboxMap) return parsePairs([...source.map], node)
  if (Array.isArray(source)) return parsePairs(source, node)
  // Must stay below the two cases above, which have pairs to offer. Other sandbox values count as
  // empty, like undefined.
  if (isSandboxValue(source)) return undefined
  if (isDataObject(boundedData(source, "new URLSearchParams input"))) {
    // For example, {a: 1} becomes the pair ["a", "1"].
    return Object.entries(source).map(([name, value]): [string, string] => [name, coerceToString(value)])
  }
  throw new InterpreterRuntimeError(
    "new URLSearchParams(...) expects a query string, data object, array of pairs, or URLSearchParams.",
    node
  ).withType("TypeError")
}

const parsePairs = (items: Value[], node: Node) =>
  items.map((item): [string, string] => {
    // Exactly two entries are needed: ["a"] and ["a", "b", "c"] both throw.
    if (Array.isArray(item) && item.length === 2) {
      return [uriArgument(item[0], "URLSearchParams name"), uriArgument(item[1], "URLSearchParams value")]
    }
    throw new InterpreterRuntimeError(
      "new URLSearchParams(...) expects an array of [name, value] pairs.",
      node
    ).withType("TypeError")
  })

/**
 * Smallest number of arguments for each method. An explicit undefined counts as an argument,
 * because only the length of the list is compared.
 */
const requiredArguments = new Map([
  ["append", 2],
  ["set", 2],
  ["delete", 1],
  ["get", 1],
  ["getAll", 1],
  ["has", 1],
  ["forEach", 1]
])

export function invokeURLSearchParamsMethod(
  evaluator: Evaluator,
  receiver: SandboxURLSearchParams,
  method: string,
  args: Value[],
  node: Node
): Value {
  const { params } = receiver
  // Methods that need no arguments and unknown names both get 0, so an unknown name reaches the
  // `unavailable` error at the end.
  const count = requiredArguments.get(method) ?? 0
  if (args.length < count) {
    const counted = `${count} argument${count === 1 ? "" : "s"}`
    throw new InterpreterRuntimeError(`URLSearchParams.${method} requires ${counted}.`, node).withType("TypeError")
  }
  // A function, so that each case converts only the arguments it uses. Index 0 is reported as
  // argument 1.
  const text = (index: number) => uriArgument(args[index], `URLSearchParams.${method} argument ${index + 1}`)
  // Undefined is passed on unconverted, so `delete("a", undefined)` matches by name alone and
  // removes every "a".
  const value = () => (args[1] === undefined ? undefined : text(1))

  switch (method) {
    case "append":
    case "set":
      // One more is the upper bound: `append` always adds a pair, while `set` on an existing name
      // adds none.
      checkItemCount(params.size + 1, "URLSearchParams", node)
      params[method](text(0), text(1))
      return undefined
    case "delete":
      params.delete(text(0), value())
      return undefined
    case "has":
      return params.has(text(0), value())
    case "get":
    case "getAll":
      return params[method](text(0))
    case "sort":
      params.sort()
      return undefined
    case "keys":
      return [...params.keys()]
    case "values":
      return [...params.values()]
    case "entries":
      return [...params]
    case "toString":
      return coerceToString(receiver)
    case "forEach": {
      // Checked before the loop, so a bad callback is an error even for an empty collection.
      const visit = applyCollectionCallback(evaluator, args[0], "URLSearchParams.forEach", node)
      // Copied, because the callback may change the collection.
      const entries = [...params]
      // The value comes before the name, as in JavaScript, and the third argument is the script's
      // own object, not the host's.
      for (const [name, value] of entries) visit([value, name, receiver])
      return undefined
    }
    default:
      throw unavailable(`URLSearchParams method '${method}'`, node)
  }
}

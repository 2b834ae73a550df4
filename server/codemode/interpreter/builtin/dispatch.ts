// Calls the built-in function that a script refers to.

import type { Node } from "acorn"
import { invokeArrayMethod, invokeArrayStatic } from "#server/codemode/interpreter/builtin/array.ts"
import { invokeDateMethod, invokeDateStatic } from "#server/codemode/interpreter/builtin/date.ts"
import { invokeJsonMethod } from "#server/codemode/interpreter/builtin/json.ts"
import { invokeMapMethod, invokeSetMethod } from "#server/codemode/interpreter/builtin/map.ts"
import {
  invokeMathMethod,
  invokeNumberMethod,
  invokeNumberStatic,
  numberArguments
} from "#server/codemode/interpreter/builtin/number.ts"
import { invokeObjectMethod } from "#server/codemode/interpreter/builtin/object.ts"
import { invokeRegExpMethod } from "#server/codemode/interpreter/builtin/regexp.ts"
import { invokeURLSearchParamsMethod } from "#server/codemode/interpreter/builtin/search-params.ts"
import { invokeStringReplacer } from "#server/codemode/interpreter/builtin/string-replace.ts"
import { invokeStringMethod } from "#server/codemode/interpreter/builtin/string.ts"
import { invokeURLMethod, invokeURLStatic } from "#server/codemode/interpreter/builtin/url.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import {
  type GlobalMethodReference,
  type IntrinsicReference,
  isFunction,
  SandboxDate,
  SandboxMap,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
  type Value
} from "#server/codemode/interpreter/value.ts"

/** Calls a static method, such as `Math.max`. */
export function invokeGlobalMethod({ namespace, name }: GlobalMethodReference, args: Value[], node: Node): Value {
  // Each function called here decides itself which names it supports and throws for the rest. None
  // of them gets the evaluator, so a static method that has to run a callback of the script would
  // need it as an additional parameter.
  switch (namespace) {
    case "Object":
      return invokeObjectMethod(name, args, node)
    case "Math":
      return invokeMathMethod(name, args, node)
    case "Array":
      return invokeArrayStatic(name, args, node)
    case "Number":
      return invokeNumberStatic(name, args, node)
    case "String":
      return invokeStringStatic(name, args, node)
    case "URL":
      return invokeURLStatic(name, args, node)
    case "Date":
      return invokeDateStatic(name, args, node)
    case "JSON":
      return invokeJsonMethod(name, args, node)
    default:
      throw unavailable(`${namespace}.${name}`, node)
  }
}

function invokeStringStatic(name: string, args: Value[], node: Node) {
  // Runs before the name is checked. `String.raw('a')` is therefore refused because of its
  // argument, and `String.raw()` because of its name.
  const codes = numberArguments(args, `String.${name}`, node)
  // The comparison narrows `name` to the two functions that may be looked up on `String`. The
  // codes become separate arguments, so `String.fromCharCode(72, 105)` returns "Hi".
  if (name === "fromCharCode" || name === "fromCodePoint") return String[name](...codes)
  throw unavailable(`String.${name}`, node)
}

/** Calls a method of a value, such as `text.trim`. */
export function invokeIntrinsic(
  evaluator: Evaluator,
  { receiver, name }: IntrinsicReference,
  args: Value[],
  node: Node
): Value {
  // The type of the receiver alone decides which function is called. Whether the method exists is
  // checked there. Functions that may run a callback of the script also receive the evaluator.
  if (typeof receiver === "string") {
    // A replacer written in the script is a value of the interpreter, not a JavaScript function,
    // so the native `replace` couldn't call it. It is recognized by its position as the second
    // argument. With a text as the replacement, the same two methods take the ordinary path.
    return (name === "replace" || name === "replaceAll") && isFunction(args[1])
      ? invokeStringReplacer(evaluator, receiver, name, args, node)
      : invokeStringMethod(receiver, name, args, node)
  }
  if (typeof receiver === "number") return invokeNumberMethod(receiver, name, args, node)
  // Arrays are plain JavaScript arrays here, while the types below are wrapper classes told apart
  // by `instanceof`.
  if (Array.isArray(receiver)) return invokeArrayMethod(evaluator, receiver, name, args, node)
  // The arguments are left out, because no supported date method uses any. The same goes for URLs
  // further down. Supporting a method with arguments would mean passing them on here first.
  if (receiver instanceof SandboxDate) return invokeDateMethod(receiver, name, node)
  if (receiver instanceof SandboxRegExp) return invokeRegExpMethod(receiver, name, args, node)
  if (receiver instanceof SandboxMap) return invokeMapMethod(evaluator, receiver, name, args, node)
  if (receiver instanceof SandboxSet) return invokeSetMethod(evaluator, receiver, name, args, node)
  if (receiver instanceof SandboxURLSearchParams) {
    return invokeURLSearchParamsMethod(evaluator, receiver, name, args, node)
  }
  if (receiver instanceof SandboxURL) return invokeURLMethod(receiver, name, node)
  // Reached by receivers without methods of their own here, such as booleans. The message names
  // only the method, since there is no type to mention.
  throw unavailable(`Method '${name}'`, node)
}

/*
 * Lets string methods take either a regular expression or a string as their pattern, and gives
 * them a host RegExp in both cases. Failures name the script's method, so that the author of the
 * script can find the call.
 */
import type { Node } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { compilePattern, invalidPattern } from "#server/codemode/interpreter/builtin/regexp.ts"
import { SandboxRegExp, type Value } from "#server/codemode/interpreter/value.ts"

/** Converts an argument to a regular expression. `flags` apply only to a string. */
export function toHostRegex(pattern: Value, method: string, node: Node, flags = "") {
  // This is the wrapped object itself and not a copy, so changes to its `lastIndex` stay visible
  // through the script's value.
  if (pattern instanceof SandboxRegExp) return pattern.regex
  if (typeof pattern !== "string") {
    // `typeof null` is "object", so null is named separately to keep the message exact.
    const kind = pattern === null ? "null" : typeof pattern
    throw new InterpreterRuntimeError(
      `String.${method} expects a regular expression (a /pattern/flags literal or new RegExp(...)) or a string pattern, not ${kind}.`,
      node
    )
  }
  // The error is built in a callback, because the reason is known only when compiling fails.
  return compilePattern(pattern, flags, (reason) =>
    new InterpreterRuntimeError(`String.${method} received the string ${invalidPattern(pattern, reason)}`, node).as(
      "SyntaxError"
    )
  )
}

/*
 * Creates and runs the regular expressions of a script on the engine of the host. Both the
 * constructor and the string methods compile through `compilePattern`, which limits the length and
 * lets the caller word the error. Matches are converted by `matchToValue` and `groupsToValue`
 * before the script sees them. A `SandboxRegExp` keeps one host object, so the `lastIndex` of a
 * global or sticky expression carries over from call to call.
 */
import type { Node } from "acorn"
import { InterpreterRuntimeError, isBlockedMember } from "#server/codemode/diagnostic.ts"
import { coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import { checkTextLength } from "#server/codemode/interpreter/size.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import { newObject, SandboxRegExp, type Value } from "#server/codemode/interpreter/value.ts"

/** Also used for literals: each evaluation creates a new object. */
export function constructRegExp([source, flags]: Value[], node: Node) {
  // An existing expression supplies its pattern, and its flags only if none are passed: `new
  // RegExp(/a/g)` keeps "g", while `new RegExp(/a/g, "i")` has just "i".
  const original = source instanceof SandboxRegExp ? source.regex : undefined
  const pattern = original?.source ?? (source === undefined ? "" : coerceToString(source))
  if (flags !== undefined && typeof flags !== "string") {
    const kind = flags === null ? "null" : typeof flags
    throw new InterpreterRuntimeError(
      `RegExp flags must be a string of flag characters (e.g. "g", "gi"), not ${kind}.`,
      node
    )
  }
  return new SandboxRegExp(
    compilePattern(pattern, flags ?? original?.flags ?? "", (reason, isAboutFlags) =>
      new InterpreterRuntimeError(
        isAboutFlags
          ? `new RegExp(...) received invalid flags ${JSON.stringify(flags)} (${reason}). Valid flags are d, g, i, m, s, u, v, and y.`
          : `new RegExp(...) received ${invalidPattern(pattern, reason)}`,
        node
      ).withType("SyntaxError")
    )
  )
}

/**
 * `createError` receives the engine's reason without the pattern, and whether the flags are to
 * blame, so each caller can name its own method in the message.
 */
export function compilePattern(
  pattern: string,
  flags: string,
  createError: (reason: string, isAboutFlags: boolean) => InterpreterRuntimeError
) {
  // Far above the length that can be compiled. Checked here, because the engine's own error would repeat the whole
  // pattern.
  checkTextLength(pattern.length * 64, "The regular expression")
  try {
    return new RegExp(pattern, flags)
  } catch (error) {
    const reason = regexFailureReason(error as SyntaxError)
    // Tests the shortened reason, not the full message. For the pattern "(flag" the reason is
    // "Unterminated group", so the flags aren't blamed.
    throw createError(reason, /flag/i.test(reason))
  }
}

export const invalidPattern = (pattern: string, reason: string) =>
  `${JSON.stringify(pattern)}, which is not a valid regular expression pattern (${reason}). ` +
  "To match special characters such as ( [ { * + ? . literally, put a backslash before them."

/** Removes the pattern from the message, because it may itself contain the word "flags". */
const regexFailureReason = ({ message }: SyntaxError) =>
  message.startsWith("Invalid regular expression: ") ? message.slice(message.lastIndexOf(": ") + 2) : message

export function invokeRegExpMethod(receiver: SandboxRegExp, name: string, [text]: Value[], node: Node) {
  switch (name) {
    case "test":
      // With the g flag this moves `lastIndex`: `/a/g` tested twice on "a" gives true, then false,
      // because the second search starts at 1.
      return receiver.regex.test(coerceToString(text))
    case "exec": {
      const match = receiver.regex.exec(coerceToString(text))
      // Without a match, the script gets null as in JavaScript.
      return match && matchToValue(match)
    }
    case "toString":
      return coerceToString(receiver)
    default:
      throw unavailable(`RegExp method '${name}'`, node)
  }
}

/** Returns an array with the match and its captures. It has `index` and `groups` as in JavaScript. */
export const matchToValue = (match: RegExpExecArray): Value[] =>
  Object.assign(Array.from(match), {
    index: match.index,
    ...(match.groups && { groups: groupsToValue(match.groups) })
  })

export function groupsToValue(groups: Record<string, string | undefined>) {
  const value = newObject()
  // The names come from the script's own pattern, so blocked member names are left out. A group
  // that took no part in the match stays as a key with the value undefined.
  for (const [name, capture] of Object.entries(groups)) if (!isBlockedMember(name)) value[name] = capture
  return value
}

// The methods of strings.

import type { Node } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { coerceToNumber, coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import { compilePattern, invalidPattern, matchToValue } from "#server/codemode/interpreter/builtin/regexp.ts"
import { replaceWithTemplate } from "#server/codemode/interpreter/builtin/string-replace.ts"
import { checkItemCount, checkTextLength, maxItems } from "#server/codemode/interpreter/size.ts"
import { unavailable } from "#server/codemode/interpreter/unsupported.ts"
import { SandboxRegExp, type Value } from "#server/codemode/interpreter/value.ts"

/**
 * Selects the conversion of an argument: `coerceToString` for "text", `coerceToNumber` for
 * "number".
 */
type Kind = "text" | "number"

/** Methods that are passed on to JavaScript, with the types of their arguments. */
const methods = {
  at: ["number"],
  charAt: ["number"],
  charCodeAt: ["number"],
  codePointAt: ["number"],
  endsWith: ["text", "number"],
  includes: ["text", "number"],
  indexOf: ["text", "number"],
  isWellFormed: [],
  lastIndexOf: ["text", "number"],
  localeCompare: ["text", "text"],
  normalize: ["text"],
  padEnd: ["number", "text"],
  padStart: ["number", "text"],
  repeat: ["number"],
  slice: ["number", "number"],
  startsWith: ["text", "number"],
  substring: ["number", "number"],
  toLowerCase: [],
  toString: [],
  toUpperCase: [],
  toWellFormed: [],
  trim: [],
  trimEnd: [],
  trimStart: [],
  valueOf: []
} satisfies Partial<Record<keyof string, Kind[]>>

/**
 * Methods that take a pattern or can build a long text from many arguments have their own case.
 * The others go through the `methods` table.
 */
export function invokeStringMethod(text: string, name: string, args: Value[], node: Node): Value {
  const [first, second] = args
  switch (name) {
    case "replace":
    case "replaceAll":
      return replaceWithTemplate(text, name, first, textOf(second, name), node)
    case "split":
      return split(text, first, second, node)
    case "match":
      return match(text, toHostRegex(first, name, node), node)
    case "matchAll":
      return matchAll(text, toHostRegex(first, name, node, "g"), node)
    case "search":
      // The host's `search` starts at 0 and restores `lastIndex`, so the script's expression needs
      // no reset here.
      return text.search(toHostRegex(first, name, node))
    case "concat":
      return args.reduce<string>((result, item) => {
        const added = textOf(item, name)
        // Checked before each step, so a text over the limit is never built.
        checkTextLength(result.length + added.length, "String.concat result", node)
        return result + added
      }, text)
    default:
      // An own-property check, because names such as "constructor" would otherwise be found on the
      // prototype of the table.
      if (!Object.hasOwn(methods, name)) throw unavailable(`String method '${name}'`, node)
      return invokeHostMethod(text, name as keyof typeof methods, args, node)
  }
}

const textOf = (value: Value, name: string) => coerceToString(boundedData(value, `String.${name} argument`))

function invokeHostMethod(text: string, name: keyof typeof methods, args: Value[], node: Node): Value {
  const kinds: Kind[] = methods[name]
  // Cut to the arguments that were passed, and `map` runs over the kinds, so surplus arguments are
  // dropped: `slice(1)` passes one argument, `trim("x")` none.
  const converted = kinds.slice(0, args.length).map((kind, index) => {
    const value = boundedData(args[index], `String.${name} argument`)
    // Undefined must reach the host as it is to select the default. `"abc".slice(1, undefined)`
    // gives "bc", but with NaN as the end it would give "".
    if (value === undefined) return undefined
    return kind === "text" ? coerceToString(value) : coerceToNumber(value)
  })
  // Must come before the call, which would already allocate the result. A count such as -1 is left
  // to the host, whose error is converted below.
  checkTextLength(resultLength(text, name, Number(converted[0])), `String.${name} result`, node)
  try {
    return (text[name] as (...args: unknown[]) => Value)(...converted)
  } catch (error) {
    // Keeps the host's error type, such as RangeError, and adds the name of the method to the
    // message.
    const { name: type, message } = error as Error
    throw new InterpreterRuntimeError(`String.${name}: ${message}`, node).withType(type)
  }
}

/**
 * Estimates the length of the result for the methods that can make a short text very long. `count`
 * is used only for repeating and padding.
 */
function resultLength(text: string, name: string, count: number) {
  if (name === "repeat") return text.length * count
  // Normalization can turn one character into eighteen. With a quarter of the usual limit, even that fits into memory.
  if (name === "normalize") return text.length * 4
  // For padding, the count is the full target length, not the number of added characters: "a"
  // padded to 4 has length 4. The remaining methods are not estimated.
  return name === "padStart" || name === "padEnd" ? count : 0
}

function split(text: string, separator: Value, limit: Value, node: Node) {
  // An undefined separator must stay undefined, since `"ab".split()` gives ["ab"] and doesn't
  // search for a text.
  const pattern =
    separator instanceof SandboxRegExp
      ? separator.regex
      : separator === undefined
        ? undefined
        : textOf(separator, "split")
  // `>>> 0` wraps to 32 bits as JavaScript does, so a limit of -1 becomes 4294967295, the same as
  // no limit.
  const maxParts = limit === undefined ? 2 ** 32 - 1 : coerceToNumber(limit) >>> 0
  // One part more than `maxItems` is enough to fail the check below, so a huge list is never
  // built.
  const parts = text.split(pattern as string, Math.min(maxParts, maxItems + 1))
  checkItemCount(parts.length, "String.split result", node)
  return parts
}

function match(text: string, regex: RegExp, node: Node): Value {
  if (!regex.global) {
    // Without the g flag the result is a single match with its captures, or null.
    const found = text.match(regex)
    return found && matchToValue(found as RegExpExecArray)
  }
  // `matchAll` starts at `lastIndex`, so a position left by an earlier `exec` or `test` would hide
  // matches. JavaScript's `match` also leaves it at 0.
  regex.lastIndex = 0
  // Keeps only the whole match of each entry; captures are dropped, as in JavaScript.
  const found = matchAll(text, regex, node).map((match) => (match as Value[])[0])
  // No match is null here, not an empty array, whereas `matchAll` returns the empty array.
  return found.length > 0 ? found : null
}

function matchAll(text: string, regex: RegExp, node: Node) {
  const { source, flags, global } = regex
  if (!global) {
    throw new InterpreterRuntimeError(
      `String.matchAll requires a regular expression with the global (g) flag: write /${source}/${flags}g, ` +
        "or use String.match to find only the first match.",
      node
    )
  }
  const matches: Value[] = []
  // The host searches with a copy of the expression, so the script's `lastIndex` isn't moved.
  // Matches are found one at a time, which lets the check inside end the search early.
  for (const match of text.matchAll(regex)) {
    checkItemCount(matches.length, "String.matchAll result", node)
    matches.push(matchToValue(match))
  }
  return matches
}

/** Converts an argument to a regular expression. `flags` apply only to a string. */
function toHostRegex(pattern: Value, method: string, node: Node, flags = "") {
  // This is the script's own object, not a copy, so changes to its `lastIndex` are visible to the
  // script.
  if (pattern instanceof SandboxRegExp) return pattern.regex
  if (typeof pattern !== "string") {
    const kind = pattern === null ? "null" : typeof pattern
    throw new InterpreterRuntimeError(
      `String.${method} expects a regular expression (a /pattern/flags literal or new RegExp(...)) or a string pattern, not ${kind}.`,
      node
    )
  }
  // The reason is always about the pattern, since the flags given here are "" or "g".
  return compilePattern(pattern, flags, (reason) =>
    new InterpreterRuntimeError(
      `String.${method} received the string ${invalidPattern(pattern, reason)}`,
      node
    ).withType("SyntaxError")
  )
}

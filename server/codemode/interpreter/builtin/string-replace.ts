// `replace` and `replaceAll`. All matches are found before the first replacement. A callback that uses the same regular
// expression can't disturb the search, and the length of the result is checked before it is built.

import type { Node } from "acorn"
import { boundedData } from "#server/codemode/boundary.ts"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { coerceToString } from "#server/codemode/interpreter/builtin/coercion.ts"
import { groupsToValue } from "#server/codemode/interpreter/builtin/regexp.ts"
import { applyCollectionCallback } from "#server/codemode/interpreter/callback.ts"
import type { Evaluator } from "#server/codemode/interpreter/evaluator.ts"
import { joinTexts } from "#server/codemode/interpreter/size.ts"
import { type DataObject, SandboxRegExp, type Value } from "#server/codemode/interpreter/value.ts"

type Method = "replace" | "replaceAll"

interface Match {
  readonly matched: string
  readonly captures: (string | undefined)[]
  readonly offset: number
  readonly groups: DataObject | undefined
}

/** Replaces with the results of a function. */
export function invokeStringReplacer(evaluator: Evaluator, text: string, name: Method, args: Value[], node: Node) {
  const callback = applyCollectionCallback(evaluator, args[1], `String.${name}`, node)
  return replaceMatches(text, name, args[0], node, ({ matched, captures, offset, groups }) => {
    const result = callback([matched, ...captures, offset, text, ...(groups ? [groups] : [])])
    return coerceToString(boundedData(result, `String.${name} replacer result`))
  })
}

/** Replaces with a template, in which `$&`, `$1` and similar patterns stand for parts of the match. */
export function replaceWithTemplate(text: string, name: Method, pattern: Value, template: string, node: Node) {
  return replaceMatches(text, name, pattern, node, (match) => expand(template, text, match))
}

function replaceMatches(text: string, name: Method, pattern: Value, node: Node, replacement: (match: Match) => string) {
  const pieces: string[] = []
  let end = 0
  for (const match of findMatches(text, name, hostPattern(pattern, name, node))) {
    pieces.push(text.slice(end, match.offset), replacement(match))
    end = match.offset + match.matched.length
  }
  return joinTexts([...pieces, text.slice(end)], "", `String.${name} result`, node)
}

function hostPattern(pattern: Value, name: Method, node: Node) {
  if (typeof pattern === "string") return pattern
  if (!(pattern instanceof SandboxRegExp))
    throw new InterpreterRuntimeError(`String.${name} expects argument 1 to be a string.`, node)
  const { source, flags } = pattern.regex
  if (name === "replace" || flags.includes("g")) return pattern.regex
  throw new InterpreterRuntimeError(
    `String.replaceAll requires a regular expression with the global (g) flag: write /${source}/${flags}g, ` +
      "or use String.replace to replace only the first match.",
    node
  )
}

function findMatches(text: string, name: Method, pattern: string | RegExp) {
  const matches: Match[] = []
  text[name](pattern, (matched: string, ...rest: unknown[]) => {
    // The captures come first. The offset, the text and, if there are any, the named groups follow.
    const captureCount = rest.findIndex((part) => typeof part === "number")
    const captures = rest.slice(0, captureCount) as string[]
    const [offset, , groups] = rest.slice(captureCount) as [number, string, Record<string, string>?]
    matches.push({ matched, captures, offset, groups: groups && groupsToValue(groups) })
    return ""
  })
  return matches
}

const expand = (template: string, text: string, { matched, captures, offset, groups }: Match) =>
  template.replaceAll(/\$(?:([$&`'])|(\d\d?)|<([^>]*)>)/g, (whole, sign?: string, digits?: string, name?: string) => {
    if (sign === "$") return "$"
    if (sign === "&") return matched
    if (sign === "`") return text.slice(0, offset)
    if (sign === "'") return text.slice(offset + matched.length)
    if (name !== undefined) return groups ? String(groups[name] ?? "") : whole
    // With fewer than ten captures, `$10` means the first capture followed by a zero.
    for (const length of [2, 1]) {
      const number = Number(digits!.slice(0, length))
      if (number > 0 && number <= captures.length) return (captures[number - 1] ?? "") + digits!.slice(length)
    }
    return whole
  })

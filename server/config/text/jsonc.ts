// Parses JSON with comments and trailing commas, and changes it while preserving its layout.

import { Effect } from "effect"
import {
  applyEdits,
  createScanner,
  findNodeAtLocation,
  type JSONVisitor,
  modify,
  type Node,
  parse,
  type ParseError,
  parseTree,
  printParseErrorCode,
  visit
} from "jsonc-parser"
import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import { ConfigJsonError } from "#server/config/error.ts"
import type { ConfigText } from "#server/config/text/placeholder.ts"

export const jsonc = (input: ConfigText, path: string): Effect.Effect<unknown, ConfigJsonError> =>
  Effect.suspend(() => {
    const { value, errors } = parseJsonc(input.text)
    if (errors.length === 0) return Effect.succeed(value)
    return Effect.fail(new ConfigJsonError({ path, message: formatErrors(input, errors) }))
  })

/** Returns the value as far as it can be parsed, and all errors. An empty text is an empty object. */
export function parseJsonc(text: string) {
  const errors: ParseError[] = []
  const value: unknown = parse(text, errors, { allowTrailingComma: true, allowEmptyContent: true })
  // The parser creates a real prototype for "__proto__", in which settings would count unseen. A clone has none.
  return { value: value === undefined ? {} : structuredClone(value), errors }
}

/**
 * Returns the path and the line of the first duplicate member. Only the last one counts, and reformatting the text
 * would drop the others.
 */
export function findRepeatedMember(text: string) {
  const seen = new Set<string>()
  let repeatedMember: { readonly path: readonly string[]; readonly line: number } | undefined
  const onObjectProperty: NonNullable<JSONVisitor["onObjectProperty"]> = (name, _, _2, lineIndex, _3, parent) => {
    const path = [...parent(), name].map(String)
    if (seen.has(JSON.stringify(path))) repeatedMember ??= { path, line: lineIndex + 1 }
    seen.add(JSON.stringify(path))
  }
  visit(text, { onObjectProperty }, { allowTrailingComma: true })
  return repeatedMember
}

/**
 * Returns where the value of a setting begins. If the text doesn't contain the setting, returns where the value around
 * it begins, or undefined if that is the whole text.
 */
export function findSettingOffset(text: string, path: readonly string[]) {
  const root = parseTree(text, [], { allowTrailingComma: true })
  let node = root
  for (const key of path) {
    const child = node && childOf(node, key)
    if (child === undefined) break
    node = child
  }
  return node === root ? undefined : node?.offset
}

/** Only the last one of duplicate members counts. */
const childOf = ({ type, children = [] }: Node, key: string) =>
  type === "array"
    ? children[Number(key)]
    : children.findLast(({ children: [name] = [] }) => name?.value === key)?.children?.[1]

export const lineAt = (text: string, offset: number) => text.slice(0, offset).split("\n").length

/** One mistake can cause an error at each of the following words, and they are quoted with their line. */
const maxErrors = 10
const maxQuotedLine = 1000

function formatErrors({ written, writtenOffset }: ConfigText, errors: readonly ParseError[]) {
  const text = hideSecrets(written)
  const lines = errors.slice(0, maxErrors).flatMap(({ error, offset }) => {
    const before = text.slice(0, writtenOffset(offset)).split("\n")
    const number = before.length
    const column = (before.at(-1) ?? "").length + 1
    const line = text.split("\n")[number - 1]
    const start = `   Line ${number}: `
    return [
      `${printParseErrorCode(error)} at line ${number}, column ${column}`,
      ...(line && line.length <= maxQuotedLine ? [start + line, `${" ".repeat(start.length + column - 1)}^`] : [])
    ]
  })
  return ["", "--- JSONC Input ---", text, "--- Errors ---", ...lines, "--- End ---"].join("\n")
}

/** Matches secrets also if a quotation mark is missing or full-width. */
const secretPattern =
  /((?:auth|cookie|credential|key|passw|secret|token)[^:：=,\n]*[:：=]\s*)("(?:\\.|[^"\\\n])*|[^\s"{[][^,}\n]*)/gi
const harmlessValue = /^["“]?\{(env|file):|^([\d.]+|true|false|null)\s*$/

/** Replaces secrets with asterisks, since reports are shown and logged. */
const hideSecrets = (text: string) =>
  text.replace(secretPattern, (member, name: string, value: string) =>
    harmlessValue.test(value) ? member : name + value.replace(/[^\s"“”]/g, "*")
  )

/** Like `patchJsonc`, for a whole file. Plain JSON is reformatted unless `keepLayout` is set. */
export function patchText(text: string, patch: JsonRecord, keepLayout: boolean) {
  const patched = patchJsonc(text, patch)
  if (keepLayout || parseJson(text) === undefined) return patched
  return JSON.stringify(JSON.parse(patched), null, 2) + (text.endsWith("\n") ? "\n" : "")
}

/**
 * Applies a patch to a text and preserves everything else, including comments and layout. Objects are changed by
 * member, lists and plain values are replaced.
 */
export function patchJsonc(text: string, patch: unknown, path: readonly string[] = []): string {
  const root = parseTree(text, [], { allowTrailingComma: true })
  const node = root && findNodeAtLocation(root, [...path])
  if (isRecord(patch) && (node?.type === "object" || path.length === 0)) {
    return Object.entries(patch).reduce((text, [key, value]) => patchJsonc(text, value, [...path, key]), text)
  }
  // A single permission action stands for the rule "*", to which the patch adds others.
  const isShort = isRecord(patch) && path.slice(-2).includes("permission") && node?.type === "string"
  const value = isShort ? { "*": node.value, ...patch } : patch
  return applyEdits(text, modify(text, [...path], value, { formattingOptions: formattingOptionsOf(text) }))
}

/** Removes one member and its comma. The parser's own function would also remove the comments around it. */
export function removeMember(text: string, path: readonly string[]): string {
  const root = parseTree(text, [], { allowTrailingComma: true })
  const member = root && findNodeAtLocation(root, [...path])?.parent
  if (member === undefined) return text
  const end = member.offset + member.length
  const previous = member.parent?.children?.findLast(({ offset }) => offset < member.offset)
  const comma = commaAfter(text, end) ?? (previous && commaAfter(text, previous.offset + previous.length))
  const withoutComma = (piece: string, start: number) =>
    comma === undefined || comma < start ? piece : piece.slice(0, comma - start) + piece.slice(comma - start + 1)
  const before = withoutComma(text.slice(0, member.offset), 0)
  const after = withoutComma(text.slice(end), end)
  // Also removes the line if it is empty now.
  return /^[ \t]*\r?\n/.test(after) ? before.replace(/\r?\n[ \t]*$/, "") + after : before + after
}

function commaAfter(text: string, offset: number) {
  const scanner = createScanner(text, true)
  scanner.setPosition(offset)
  scanner.scan()
  return text[scanner.getTokenOffset()] === "," ? scanner.getTokenOffset() : undefined
}

function formattingOptionsOf(text: string) {
  const indent = /^([ \t]+)"/m.exec(text)?.[1] ?? "  "
  return { insertSpaces: !indent.startsWith("\t"), tabSize: indent.length }
}

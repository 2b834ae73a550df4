// JSON with comments and trailing commas: read with reports that help to find a mistake, changed without a trace.

import { Effect } from "effect"
import {
  applyEdits,
  createScanner,
  findNodeAtLocation,
  type JSONVisitor,
  modify,
  parse,
  parseTree,
  printParseErrorCode,
  type ParseError,
  visit
} from "jsonc-parser"
import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import { ConfigJsonError } from "#server/config/error.ts"
import type { ConfigText } from "#server/config/text/placeholder.ts"

export const jsonc = (input: ConfigText, path: string): Effect.Effect<unknown, ConfigJsonError> =>
  Effect.suspend(() => {
    const { value, errors } = salvage(input.text)
    if (errors.length === 0) return Effect.succeed(value)
    return Effect.fail(new ConfigJsonError({ path, message: report(input, errors) }))
  })

/** As much as can be made out of a text, and its mistakes. An empty text is an empty object. */
export function salvage(text: string) {
  const errors: ParseError[] = []
  const value: unknown = parse(text, errors, { allowTrailingComma: true, allowEmptyContent: true })
  return { value: value === undefined ? {} : value, errors }
}

/** The first member that stands twice in its object. The last one counts, and a new layout would lose the others. */
export function repeatedMember(text: string) {
  const seen = new Set<string>()
  let repeated: readonly string[] | undefined
  const onObjectProperty: NonNullable<JSONVisitor["onObjectProperty"]> = (name, _, _2, _3, _4, parent) => {
    const place = [...parent(), name].map(String)
    if (seen.has(JSON.stringify(place))) repeated ??= place
    seen.add(JSON.stringify(place))
  }
  visit(text, { onObjectProperty }, { allowTrailingComma: true })
  return repeated
}

function report({ written, writtenOffset }: ConfigText, errors: readonly ParseError[]) {
  const text = hideSecrets(written)
  const lines = errors.flatMap(({ error, offset }) => {
    const before = text.slice(0, writtenOffset(offset)).split("\n")
    const number = before.length
    const column = (before.at(-1) ?? "").length + 1
    const line = text.split("\n")[number - 1]
    const start = `   Line ${number}: `
    return [
      `${printParseErrorCode(error)} at line ${number}, column ${column}`,
      ...(line ? [start + line, `${" ".repeat(start.length + column - 1)}^`] : [])
    ]
  })
  return ["", "--- JSONC Input ---", text, "--- Errors ---", ...lines, "--- End ---"].join("\n")
}

/** Whoever forgets a quotation mark or types a Chinese one, as mistakes go, still has a key there. */
const secret =
  /((?:auth|cookie|credential|key|passw|secret|token)[^:：=,\n]*[:：=]\s*)("(?:\\.|[^"\\\n])*|[^\s"{[][^,}\n]*)/gi
const harmless = /^["“]?\{(env|file):|^([\d.]+|true|false|null)\s*$/

/** Reports are shown and logged; keys that stand in the text itself give way to as many asterisks. */
const hideSecrets = (text: string) =>
  text.replace(secret, (member, name: string, value: string) =>
    harmless.test(value) ? member : name + value.replace(/[^\s"“”]/g, "*")
  )

/** `patchJsonc` for a whole file. Plain JSON is laid out anew unless its layout has to stay. */
export function patchText(text: string, patch: JsonRecord, keepLayout: boolean) {
  const patched = patchJsonc(text, patch)
  if (keepLayout || parseJson(text) === undefined) return patched
  return JSON.stringify(JSON.parse(patched), null, 2) + (text.endsWith("\n") ? "\n" : "")
}

/**
 * Writes the members of a patch into a text and leaves everything else as it stands, comments and layout too. Objects
 * are changed member by member, lists and plain values as a whole.
 */
export function patchJsonc(text: string, patch: unknown, path: readonly string[] = []): string {
  const root = parseTree(text, [], { allowTrailingComma: true })
  const node = root && findNodeAtLocation(root, [...path])
  if (isRecord(patch) && (node?.type === "object" || path.length === 0)) {
    return Object.entries(patch).reduce((text, [key, value]) => patchJsonc(text, value, [...path, key]), text)
  }
  // One action for all permissions, or for all of one kind, is short for a rule that others can follow.
  const isShort = isRecord(patch) && path.slice(-2).includes("permission") && node?.type === "string"
  const value = isShort ? { "*": node.value, ...patch } : patch
  return applyEdits(text, modify(text, [...path], value, { formattingOptions: indentation(text) }))
}

/** Takes out one member with its comma. The comments around it stay; the parser's own removal takes them along. */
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
  // A line that held nothing else goes too.
  return /^[ \t]*\r?\n/.test(after) ? before.replace(/\r?\n[ \t]*$/, "") + after : before + after
}

function commaAfter(text: string, offset: number) {
  const scanner = createScanner(text, true)
  scanner.setPosition(offset)
  scanner.scan()
  return text[scanner.getTokenOffset()] === "," ? scanner.getTokenOffset() : undefined
}

function indentation(text: string) {
  const indent = /^([ \t]+)"/m.exec(text)?.[1] ?? "  "
  return { insertSpaces: !indent.startsWith("\t"), tabSize: indent.length }
}

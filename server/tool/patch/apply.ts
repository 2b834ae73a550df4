// Applies the chunks of a patch to a text.

import { Array as Arr, Result } from "effect"
import { ToolCallError } from "#server/tool/call-error.ts"
import { keepFileMarks } from "#server/tool/edit/keep-file-marks.ts"
import { plainForm } from "#server/tool/edit/marks.ts"
import type { PatchChunk, PatchLine } from "#server/tool/patch/parser.ts"

/** Where a chunk that only adds lines inserts them if the last line of the file is empty. */
export type AdditionPlace = "before-blank-end" | "end"

/** Applies all chunks, which must be in the order of the file. */
export function deriveNewContentsFromChunks(
  path: string,
  chunks: readonly PatchChunk[],
  text: string,
  additions: AdditionPlace = "before-blank-end"
) {
  const lines = text.split("\n")
  if (lines.at(-1) === "") lines.pop()
  return Result.map(computeReplacements(lines, path, chunks, additions), (replacements) =>
    applyReplacements(lines, replacements)
      .map((line) => `${line}\n`)
      .join("")
  )
}

interface Replacement {
  readonly start: number
  readonly count: number
  readonly lines: readonly string[]
}

const computeReplacements = (
  lines: readonly string[],
  path: string,
  chunks: readonly PatchChunk[],
  additions: AdditionPlace
) =>
  Result.gen(function* () {
    const replacements: Replacement[] = []
    let cursor = 0
    for (const { change_context: context, lines: patch, is_end_of_file: isEndOfFile = false } of chunks) {
      if (context !== undefined) {
        const found = seekSequence(lines, [context], cursor)
        if (found === -1) return yield* fail(`Failed to find context '${context}' in ${path}`)
        cursor = found + 1
      }

      const old = patch.filter(({ mark }) => mark !== "+")
      if (old.length === 0) {
        const start = additions === "end" || lines.at(-1) !== "" ? lines.length : lines.length - 1
        replacements.push({ start, count: 0, lines: patch.map((line) => line.text) })
        continue
      }
      const replacement = findReplacement(lines, patch, cursor, isEndOfFile)
      if (replacement === undefined) {
        const wanted = old.map((line) => line.text).join("\n")
        return yield* fail(`Failed to find expected lines in ${path}:\n${wanted}`)
      }
      replacements.push(replacement)
      cursor = replacement.start + replacement.count
    }
    return replacements.toSorted((one, other) => one.start - other.start)
  })

const fail = (message: string) => Result.fail(new ToolCallError({ reason: "noMatch", message }))

/** Retries without an empty last line, because models write one for the end of the file. */
function findReplacement(
  lines: readonly string[],
  patch: readonly PatchLine[],
  cursor: number,
  isEndOfFile: boolean
): Replacement | undefined {
  const old = patch.filter(({ mark }) => mark !== "+").map((line) => line.text)
  const start = seekSequence(lines, old, cursor, isEndOfFile)
  if (start !== -1) return { start, count: old.length, lines: rewrite(lines, start, patch) }
  const last = patch.findLastIndex(({ mark }) => mark !== "+")
  if (old.length < 2 || patch[last]!.text !== "") return undefined
  return findReplacement(lines, patch.toSpliced(last, 1), cursor, isEndOfFile)
}

/** Copies context lines from the file, and keeps its marks in changed ones, because those in the patch may differ. */
function rewrite(lines: readonly string[], start: number, patch: readonly PatchLine[]) {
  const result: string[] = []
  let line = start
  let rest = patch
  while (rest.length > 0) {
    const [context, others] = Arr.span(rest, ({ mark }) => mark === " ")
    const [changes, next] = Arr.span(others, ({ mark }) => mark !== " ")
    const removed = changes.filter(({ mark }) => mark === "-")
    const added = changes.filter(({ mark }) => mark === "+")
    result.push(...lines.slice(line, (line += context.length)))
    const fileLines = lines.slice(line, (line += removed.length))
    if (added.length > 0) result.push(keepFileMarks(fileLines.join("\n"), textOf(removed), textOf(added)))
    rest = next
  }
  return result
}

const textOf = (lines: readonly PatchLine[]) => lines.map(({ text }) => text).join("\n")

function applyReplacements(lines: readonly string[], replacements: readonly Replacement[]) {
  const pieces: (readonly string[])[] = []
  let next = 0
  for (const { start, count, lines: changed } of replacements) {
    pieces.push(lines.slice(next, start), changed)
    next = Math.max(next, start + count)
  }
  return [...pieces, lines.slice(next)].flat()
}

/** Normalisations from strict to loose. An exact match anywhere wins over a loose match nearby. */
const lineNormalizers: readonly ((line: string) => string)[] = [
  (line) => line,
  (line) => line.trimEnd(),
  (line) => line.trim(),
  (line) => plainForm(line.trim())
]

/** Returns the index of the first matching line, or -1. */
function seekSequence(lines: readonly string[], pattern: readonly string[], start: number, isEndOfFile = false) {
  const last = lines.length - pattern.length
  if (pattern.length === 0 || last < start) return -1
  for (const normalize of lineNormalizers) {
    const actual = lines.map(normalize)
    const wanted = pattern.map(normalize)
    const matches = (at: number) => wanted.every((line, index) => actual[at + index] === line)
    if (isEndOfFile && matches(last)) return last
    for (let at = start; at <= last; at++) if (matches(at)) return at
  }
  return -1
}

/**
 * Compares lines at the same positions and leaves out empty ones. Returns "" if the texts are equal. May be used by tools
 * that show a patch before they apply it.
 */
export function generateUnifiedDiff(before: string, after: string) {
  const old = before.split("\n")
  const changed = after.split("\n")
  const pairs = Array.from({ length: Math.max(old.length, changed.length) }, (_, at) => [
    old[at] ?? "",
    changed[at] ?? ""
  ])
  if (pairs.every(([one, other]) => one === other)) return ""
  const lines = pairs.flatMap(([one, other]) => (one === other ? [` ${one}`] : [`-${one}`, `+${other}`]))
  return ["@@ -1 +1 @@", ...lines.filter((line) => line.length > 1), ""].join("\n")
}

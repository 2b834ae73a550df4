// The diff that the user sees in a permission request and in the conversation.

import { TextDiff } from "effect"
import { commonEnds } from "#server/tool/edit/similarity.ts"

/** Limits the time for large files. Beyond it, all differing lines are shown as removed and added. */
const maxEdits = 300

/** Longer texts are not sent along with the patch. Clients can show the patch without them. */
const maxTextLength = 256 * 1024

/** Longer lines are cut to the changed part and its surroundings: a whole paper may be a single line. */
const maxLineLength = 20_000
const contextLength = 200

export function fileDiff(file: string, before: string, after: string) {
  const edits = TextDiff.lines(before, after, { maxEdits })
  const count = (tag: "Insert" | "Delete") =>
    edits.reduce((sum, run) => (run._tag === tag ? sum + run.items.length : sum), 0)
  return {
    file,
    patch: TextDiff.unified(edits.map(shortenLines), { fromFile: file, toFile: file }),
    additions: count("Insert"),
    deletions: count("Delete"),
    ...(before.length + after.length <= maxTextLength && { before, after })
  }
}

type Run = TextDiff.Edit<string>

function shortenLines(run: Run, index: number, runs: readonly Run[]): Run {
  if (run.items.every((line) => line.length <= maxLineLength)) return run
  // A replacement is a `Delete` directly followed by an `Insert`. Both are cut at the same places.
  const partner = run._tag === "Equal" ? run : runs[run._tag === "Delete" ? index + 1 : index - 1]
  if (partner === undefined || (partner !== run && partner._tag === "Equal")) return run
  const items = run.items.map((line, at) =>
    line.length > maxLineLength ? excerpt(line, partner.items[at] ?? "") : line
  )
  return { ...run, items } as Run
}

function excerpt(line: string, other: string) {
  const { start, end } = commonEnds(line, other)
  const from = Math.max(start - contextLength, 0)
  const to = line.length - end + contextLength
  const rest = to >= line.length ? "" : line.endsWith("\n") ? "…\n" : "…"
  return `${from > 0 ? "…" : ""}${line.slice(from, to).toWellFormed()}${rest}`
}

/** Removes the indentation that all lines of a unified diff share. */
export function trimDiff(diff: string) {
  const lines = diff.split("\n")
  const isContent = (line: string) => /^[-+ ]/.test(line) && !/^(---|\+\+\+)/.test(line)
  const common = lines
    .filter((line) => isContent(line) && line.slice(1).trim() !== "")
    .reduce((least, line) => Math.min(least, line.slice(1).search(/\S/)), Infinity)
  if (common === 0 || common === Infinity) return diff
  return lines.map((line) => (isContent(line) ? line[0] + line.slice(1 + common) : line)).join("\n")
}

// How a change to a file is shown: to the user who is asked, and in the conversation.

import { TextDiff } from "effect"
import { commonEnds } from "#server/tool/edit/similarity.ts"

/** Beyond this, lines that have little in common are shown as removed and added. It bounds the time for large files. */
const maxEdits = 300

/** Both texts go along while they are short; every client gets them, and every one can draw the patch alone. */
const shortText = 256 * 1024

/** A whole paper may stand in one line. Of lines longer than this, only what changed is shown, with its surroundings. */
const longLine = 20_000
const surroundings = 200

export function fileDiff(file: string, before: string, after: string) {
  const edits = TextDiff.lines(before, after, { maxEdits })
  const count = (tag: "Insert" | "Delete") =>
    edits.reduce((sum, run) => (run._tag === tag ? sum + run.items.length : sum), 0)
  return {
    file,
    patch: TextDiff.unified(edits.map(shortened), { fromFile: file, toFile: file }),
    additions: count("Insert"),
    deletions: count("Delete"),
    ...(before.length + after.length <= shortText && { before, after })
  }
}

type Run = TextDiff.Edit<string>

function shortened(run: Run, index: number, runs: readonly Run[]): Run {
  if (run.items.every((line) => line.length <= longLine)) return run
  // What is removed stands right before what takes its place.
  const partner = run._tag === "Equal" ? run : runs[run._tag === "Delete" ? index + 1 : index - 1]
  if (partner === undefined || (partner !== run && partner._tag === "Equal")) return run
  const items = run.items.map((line, at) => (line.length > longLine ? excerpt(line, partner.items[at] ?? "") : line))
  return { ...run, items } as Run
}

function excerpt(line: string, other: string) {
  const { start, end } = commonEnds(line, other)
  const from = Math.max(start - surroundings, 0)
  const to = line.length - end + surroundings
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

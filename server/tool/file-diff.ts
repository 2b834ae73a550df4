// How a change to a file is shown: to the user who is asked, and in the conversation.

import { TextDiff } from "effect"

/** Beyond this, lines that have little in common are shown as removed and added. It bounds the time for large files. */
const maxEdits = 300

/** Both texts go along while they are short; every client gets them, and every one can draw the patch alone. */
const shortText = 256 * 1024

export const fileDiff = (file: string, before: string, after: string) => {
  const edits = TextDiff.lines(before, after, { maxEdits })
  const count = (tag: "Insert" | "Delete") =>
    edits.reduce((sum, run) => (run._tag === tag ? sum + run.items.length : sum), 0)
  return {
    file,
    patch: TextDiff.unified(edits, { fromFile: file, toFile: file }),
    additions: count("Insert"),
    deletions: count("Delete"),
    ...(before.length + after.length <= shortText && { before, after })
  }
}

/** Removes the indentation that all lines of a unified diff share. */
export const trimDiff = (diff: string) => {
  const lines = diff.split("\n")
  const isContent = (line: string) => /^[-+ ]/.test(line) && !/^(---|\+\+\+)/.test(line)
  const common = lines
    .filter((line) => isContent(line) && line.slice(1).trim() !== "")
    .reduce((least, line) => Math.min(least, line.slice(1).search(/\S/)), Infinity)
  if (common === 0 || common === Infinity) return diff
  return lines.map((line) => (isContent(line) ? line[0] + line.slice(1 + common) : line)).join("\n")
}

// Edits files with mixed line endings (CR LF and LF) without changing those of untouched lines.

import { Result, TextDiff } from "effect"
import type { TextFile } from "#server/tool/file/text.ts"

/** Calls `change` with LF line endings only, and restores the original ones. `toLineFeeds` converts a quotation too. */
export function changeText<E>(
  file: TextFile,
  change: (text: string, toLineFeeds: (quoted: string) => string) => Result.Result<string, E>
): Result.Result<TextFile, E> {
  const isMixed = file.text.includes("\r\n")
  const toLineFeeds = (text: string) =>
    isMixed || file.format.lineEnding === "\r\n" ? text.replaceAll("\r\n", "\n") : text
  return Result.map(change(toLineFeeds(file.text), toLineFeeds), (text) => ({
    ...file,
    text: isMixed ? withEndsOf(file.text, text) : text
  }))
}

/** A changed line gets the ending of the line that it replaces, an added one that of the line before it. */
function withEndsOf(before: string, after: string) {
  const ends = before.match(/\r?\n/g) ?? []
  const pieces: string[] = []
  let next = 0
  // The current run replaces the old lines from `removed` up to `next`.
  let removed = 0
  for (const { _tag, items } of TextDiff.diff(before.split(/\r?\n/), after.split("\n"), { maxEdits: 2000 })) {
    if (_tag !== "Insert") [removed, next] = [next, next + items.length]
    if (_tag === "Delete") continue
    for (const [index, line] of items.entries()) {
      const oldLine = Math.max(Math.min(removed + index, next - 1), 0)
      pieces.push(line, ends[oldLine] ?? ends.at(-1)!)
    }
    removed = next
  }
  // The last line has no ending.
  return pieces.slice(0, -1).join("")
}

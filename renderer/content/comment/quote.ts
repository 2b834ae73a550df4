// Describes commented lines for the prompt. The agent reads the file itself, so it needs only their numbers. The anchor
// finds them again if the file changes before the prompt is sent.

import type { FileDiffMetadata } from "@pierre/diffs"
import { anchorLines, type LineAnchor, type TextLines } from "#renderer/state/file/anchor.ts"
import type { SelectedLineRange, SelectionSide } from "#renderer/state/file/selection.ts"

export interface Quote {
  /** Undefined if the file has no lines left. */
  selection: { start: number; end: number } | undefined
  preview: string | undefined
  anchor: LineAnchor
}

const PREVIEW = { lines: 2, characters: 240 }

export function quoteLines(text: TextLines, range: SelectedLineRange): Quote {
  const anchor = anchorLines(text, range)
  return { selection: range, preview: previewOf(anchor.lines), anchor }
}

/** Maps lines of a diff to the present file. The preview shows what the user selected, even if it was removed. */
export function quoteDiff(diff: FileDiffMetadata, range: SelectedLineRange): Quote {
  const { start, end, side, endSide = side } = range
  const toNewLine = (line: number, lineSide: SelectionSide | undefined) =>
    lineSide === "deletions" ? newLineAt(diff, line) : line
  const selection =
    diff.additionLines.length > 0 ? { start: toNewLine(start, side), end: toNewLine(end, endSide) } : undefined
  const anchor = anchorLines(linesOfDiff(diff), selection ?? { start: 1, end: 0 })
  const selected = anchorLines(linesOfDiff(diff, side), side === endSide ? range : { start, end: start }).lines
  const isRemoved = side === "deletions" && side === endSide && selected.join("\n") !== anchor.lines.join("\n")
  return { selection, preview: previewOf(selected), anchor: isRemoved ? { ...anchor, removed: selected } : anchor }
}

/** Returns all lines of one side, or those that a partial diff holds. */
export function linesOfDiff(diff: FileDiffMetadata, side: SelectionSide = "additions"): TextLines {
  const kind = side === "deletions" ? "deletion" : "addition"
  const lines = diff[`${kind}Lines`].map((line) => line.replace(/\r?\n$/, ""))
  if (!diff.isPartial) return lines
  const knownLines: TextLines[number][] = []
  for (const hunk of diff.hunks) {
    const [at, count] = [hunk[`${kind}LineIndex`], hunk[`${kind}Count`]]
    for (const [offset, line] of lines.slice(at, at + count).entries())
      knownLines[hunk[`${kind}Start`] - 1 + offset] = line
  }
  // The lines after the last hunk are unknown too.
  return Array.from({ length: knownLines.length + 1 }, (_, index) => knownLines[index])
}

/** Returns the new number of an old line: its own, or that of the line that replaced or followed it. */
function newLineAt(diff: FileDiffMetadata, oldLine: number) {
  let shift = 0
  for (const hunk of diff.hunks) {
    // A hunk that only adds lines starts at the line above them.
    let oldAt = hunk.deletionCount === 0 ? hunk.deletionStart + 1 : hunk.deletionStart
    for (const [index, block] of hunk.hunkContent.entries()) {
      if (oldLine < oldAt) return oldLine + shift
      const [removed, added] =
        block.type === "context" ? [block.lines, block.lines] : [block.deletions, block.additions]
      if (oldLine < oldAt + removed) {
        const newAt = oldAt + shift
        const endsFile = hunk === diff.hunks.at(-1) && index === hunk.hunkContent.length - 1
        // The line below takes the place of deleted ones. At the end of the file there is only the line above.
        if (added === 0) return endsFile ? newAt - 1 : newAt
        return newAt + Math.min(oldLine - oldAt, added - 1)
      }
      oldAt += removed
      shift += added - removed
    }
  }
  return oldLine + shift
}

function previewOf(selected: readonly string[]) {
  const text = selected
    .slice(0, PREVIEW.lines)
    .map((line) => line.trimEnd())
    .join("\n")
  return Array.from(text).slice(0, PREVIEW.characters).join("").trimEnd() || undefined
}

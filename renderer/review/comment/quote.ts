// What the prompt is told of commented lines. The agent reads the file as it is now, so only its line numbers count, and
// the text finds them again when the file has changed before the prompt is sent.

import type { FileDiffMetadata } from "@pierre/diffs"
import { anchorLines, type LineAnchor, type TextLines } from "#renderer/state/file/anchor.ts"
import type { SelectedLineRange, SelectionSide } from "#renderer/state/file/selection.ts"

export interface Quote {
  /** Nothing when the file has no lines left. */
  selection: { start: number; end: number } | undefined
  preview: string | undefined
  anchor: LineAnchor
}

const PREVIEW = { lines: 2, characters: 240 }

export function quoteLines(text: TextLines, range: SelectedLineRange): Quote {
  const anchor = anchorLines(text, range)
  return { selection: range, preview: previewOf(anchor.lines), anchor }
}

/** The preview shows what the user selected, also where that was removed. */
export function quoteDiff(diff: FileDiffMetadata, range: SelectedLineRange): Quote {
  const { start, end, side, endSide = side } = range
  const current = (line: number, of: SelectionSide | undefined) => (of === "deletions" ? newLineAt(diff, line) : line)
  const selection =
    diff.additionLines.length > 0 ? { start: current(start, side), end: current(end, endSide) } : undefined
  const anchor = anchorLines(linesOfDiff(diff), selection ?? { start: 1, end: 0 })
  const selected = anchorLines(linesOfDiff(diff, side), side === endSide ? range : { start, end: start }).lines
  const isRemoved = side === "deletions" && side === endSide && selected.join("\n") !== anchor.lines.join("\n")
  return { selection, preview: previewOf(selected), anchor: isRemoved ? { ...anchor, removed: selected } : anchor }
}

/** All lines of one side, or as many of them as a partial diff holds. */
export function linesOfDiff(diff: FileDiffMetadata, side: SelectionSide = "additions"): TextLines {
  const kind = side === "deletions" ? "deletion" : "addition"
  const lines = diff[`${kind}Lines`].map((line) => line.replace(/\r?\n$/, ""))
  if (!diff.isPartial) return lines
  const known: TextLines[number][] = []
  for (const hunk of diff.hunks) {
    const [at, count] = [hunk[`${kind}LineIndex`], hunk[`${kind}Count`]]
    for (const [offset, line] of lines.slice(at, at + count).entries()) known[hunk[`${kind}Start`] - 1 + offset] = line
  }
  // What follows the last hunk is not known either.
  return Array.from({ length: known.length + 1 }, (_, index) => known[index])
}

/** The line that stands where an old line stood: itself, what replaced it, or what followed it. */
function newLineAt(diff: FileDiffMetadata, oldLine: number) {
  let shift = 0
  for (const hunk of diff.hunks) {
    let oldAt = hunk.deletionStart + (hunk.deletionCount === 0 ? 1 : 0)
    for (const [index, block] of hunk.hunkContent.entries()) {
      if (oldLine < oldAt) return oldLine + shift
      const [removed, added] =
        block.type === "context" ? [block.lines, block.lines] : [block.deletions, block.additions]
      if (oldLine < oldAt + removed) {
        // Changes are followed by unchanged lines unless the file ends there.
        const endsFile = added === 0 && hunk === diff.hunks.at(-1) && index === hunk.hunkContent.length - 1
        return oldAt + shift + (endsFile ? -1 : Math.min(oldLine - oldAt, Math.max(added - 1, 0)))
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

// What the prompt is told of commented lines. The agent reads the file as it is now, so only its line numbers count.

import type { FileDiffMetadata, Hunk } from "@pierre/diffs"
import type { SelectedLineRange, SelectionSide } from "#renderer/state/file/selection.ts"

export interface Quote {
  /** Nothing when the file has no lines left. */
  selection: { start: number; end: number } | undefined
  preview: string | undefined
}

const PREVIEW = { lines: 2, characters: 240 }

export function quoteText(text: string, range: SelectedLineRange): Quote {
  const first = Math.min(range.start, range.end)
  const last = Math.min(Math.max(range.start, range.end), first + PREVIEW.lines - 1)
  return { selection: range, preview: previewOf(text.split("\n", last).slice(first - 1)) }
}

/** The preview shows what she selected, also where that was removed. */
export function quoteDiff(diff: FileDiffMetadata, range: SelectedLineRange): Quote {
  const { start, end, side, endSide = side } = range
  const current = (line: number, of: SelectionSide | undefined) => (of === "deletions" ? newLineAt(diff, line) : line)
  const [first, last] = side === endSide ? [Math.min(start, end), Math.max(start, end)] : [start, start]
  const count = Math.min(PREVIEW.lines, last - first + 1)
  return {
    selection: diff.additionLines.length > 0 ? { start: current(start, side), end: current(end, endSide) } : undefined,
    preview: previewOf(Array.from({ length: count }, (_, offset) => lineText(diff, first + offset, side)))
  }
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

function lineText(diff: FileDiffMetadata, line: number, side: SelectionSide | undefined) {
  const kind = side === "deletions" ? "deletion" : "addition"
  const lines = diff[`${kind}Lines`]
  if (!diff.isPartial) return lines[line - 1] ?? ""
  const holds = (hunk: Hunk) => line >= hunk[`${kind}Start`] && line < hunk[`${kind}Start`] + hunk[`${kind}Count`]
  const hunk = diff.hunks.find(holds)
  return (hunk && lines[hunk[`${kind}LineIndex`] + line - hunk[`${kind}Start`]]) ?? ""
}

function previewOf(lines: readonly string[]) {
  const text = lines.map((line) => line.trimEnd()).join("\n")
  return Array.from(text).slice(0, PREVIEW.characters).join("").trimEnd() || undefined
}

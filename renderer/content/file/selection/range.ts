// Calculates with ranges of lines whose ends may lie on different sides of a diff.

import type { LinePlace } from "#renderer/content/file/props.ts"
import type { SelectedLineRange, SelectionSide } from "#renderer/state/file/selection.ts"

export type RowIndex = (line: LinePlace) => number | undefined

/** Returns the rows of both ends, or undefined if the diff lacks one of them. */
export function rowsOfRange(range: SelectedLineRange, rowIndex: RowIndex) {
  const start = rowIndex({ lineNumber: range.start, side: range.side })
  const end = rowIndex({ lineNumber: range.end, side: range.endSide ?? range.side })
  return start === undefined || end === undefined ? undefined : { start, end }
}

/** Returns the range in display order, or null if the diff lacks one of its ends. */
export function fixDiffSelection(range: SelectedLineRange, rowIndex: RowIndex): SelectedLineRange | null {
  const rows = rowsOfRange(range, rowIndex)
  if (!rows) return null
  if (rows.start <= rows.end) return range
  return rangeBetween(
    { lineNumber: range.end, side: range.endSide ?? range.side },
    { lineNumber: range.start, side: range.side }
  )
}

export const rangeBetween = (from: LinePlace, to: LinePlace): SelectedLineRange => ({
  start: from.lineNumber,
  end: to.lineNumber,
  ...(from.side && { side: from.side }),
  ...(to.side && to.side !== from.side && { endSide: to.side })
})

export const isSingleLine = ({ start, end, side, endSide = side }: SelectedLineRange) =>
  start === end && side === endSide

export function lineInSelectedRange(range: SelectedLineRange | null | undefined, line: number, side?: SelectionSide) {
  if (!range) return false
  const low = Math.min(range.start, range.end)
  const high = Math.max(range.start, range.end)
  if (line < low || line > high) return false
  const first = range.side ?? range.endSide
  const last = range.endSide ?? range.side
  if (!side || !first) return true
  if (first === last || line === low) return first === side
  return line !== high || last === side
}

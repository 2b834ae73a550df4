export type SelectionSide = "additions" | "deletions"

export interface SelectedLineRange {
  start: number
  end: number
  /** The side of the first line in a diff. */
  side?: SelectionSide
  /** The side of the last line, if it differs. */
  endSide?: SelectionSide
}

/** Returns a copy that runs from top to bottom, even if the user has selected upwards. */
export function normalizeSelectedLines(range: SelectedLineRange): SelectedLineRange {
  if (range.start <= range.end) return { ...range }
  const side = range.endSide ?? range.side
  const endSide = side === range.side ? undefined : range.side
  return { start: range.end, end: range.start, ...(side && { side }), ...(endSide && { endSide }) }
}

export function equalSelectedLines(a: SelectedLineRange | null | undefined, b: SelectedLineRange | null | undefined) {
  if (!a || !b) return !a && !b
  return a.start === b.start && a.end === b.end && a.side === b.side && (a.endSide ?? a.side) === (b.endSide ?? b.side)
}

// Finds lines again after their file has changed, by their text and the text around them.

import { isRecord } from "#common/json.ts"

/** A range with both ends included, in either order. */
interface Lines {
  start: number
  end: number
}

/**
 * The lines of a file. Undefined for lines that aren't loaded, because a diff may contain only a few lines of context.
 */
export type TextLines = readonly (string | undefined)[]

/** The text of some lines at the time when the user selected them. It is never updated when the file changes. */
export interface LineAnchor {
  /** The selected lines, up to a maximum number. */
  lines: readonly string[]
  count: number
  /** The neighbouring lines, nearest first. */
  above: readonly string[]
  below: readonly string[]
  /** The selected lines if they had been deleted already. `lines` then contains their replacement. */
  removed?: readonly string[] | undefined
  /** Set if the same lines occurred elsewhere too, so that their text alone doesn't identify them. */
  repeated?: true | undefined
}

const MAX_LINES = 100
const NEIGHBOURS = 6
/** Lines are truncated to this length, because a notebook stores a whole image in one line. */
const MAX_LENGTH = 2000
/**
 * Lines of this length are found even if their neighbours have changed. A Chinese character counts as three letters.
 */
const DISTINCT_LENGTH = 24
/** The number of lines by which a replacement may be longer than the original. */
const MAX_GROWTH = 30

export function anchorLines(text: TextLines, range: Lines): LineAnchor {
  const first = startIndexOf(range)
  const endIndex = Math.max(range.start, range.end)
  const lines = knownLines(text.slice(first, Math.min(endIndex, first + MAX_LINES)))
  return {
    lines,
    count: endIndex - first,
    above: knownLines(text.slice(Math.max(0, first - NEIGHBOURS), first).toReversed()),
    below: knownLines(text.slice(endIndex, endIndex + NEIGHBOURS)),
    ...(lines.length > 0 && findOccurrences(lines, text.map(truncateIfKnown)).length > 1 && { repeated: true })
  }
}

/**
 * Finds the lines in `text`, or their replacement between the same neighbours. Returns undefined if neither is certain.
 * Of several equal matches, the one nearest to `lastRange` is returned.
 */
export function findLines(anchor: LineAnchor, lastRange: Lines, text: TextLines): Lines | undefined {
  const currentLines = text.map(truncateIfKnown)
  return (
    findSame(anchor, startIndexOf(lastRange), currentLines) ??
    findReplaced(anchor, startIndexOf(lastRange), currentLines)
  )
}

function findSame(
  { lines, count, above, below, repeated }: LineAnchor,
  expectedIndex: number,
  currentLines: TextLines
) {
  if (lines.length === 0) return undefined
  const occurrences = findOccurrences(lines, currentLines)
  const sharedBelow = (at: number) => (count > lines.length ? 0 : countShared(below, currentLines, at + count, 1))
  const isAlone = occurrences.length === 1 && !repeated && (isDistinct(lines) || !hasText([...above, ...below]))
  const start =
    findBest(occurrences, expectedIndex, (at) => countShared(above, currentLines, at - 1, -1) + sharedBelow(at)) ??
    (isAlone ? occurrences[0] : undefined)
  if (start === undefined) return undefined
  const end = count > lines.length ? findBelow(below, start + lines.length, start + count, currentLines) : undefined
  return { start: start + 1, end: Math.min(end ?? start + count, currentLines.length) }
}

function findReplaced(
  { count, above, below }: LineAnchor,
  expectedIndex: number,
  currentLines: TextLines
): Lines | undefined {
  const start = findBest([...currentLines.keys(), currentLines.length], expectedIndex, (at) =>
    countShared(above, currentLines, at - 1, -1)
  )
  if (start === undefined && above.length > 0) return undefined
  const end = findBelow(below, start ?? 0, (start ?? expectedIndex) + count, currentLines)
  if (end === undefined && (below.length > 0 || start === undefined)) return undefined
  // At the start or end of the file there are neighbours on one side only.
  const from = start ?? Math.max(0, end! - count)
  const to = end ?? Math.min(start! + count, currentLines.length)
  const replacement = currentLines.slice(from, to)
  const isCertain = replacement.length <= count + MAX_GROWTH && !replacement.includes(undefined)
  return isCertain && hasText(replacement) ? { start: from + 1, end: to } : undefined
}

/** Finds the end of the lines by the neighbours below them. */
function findBelow(below: readonly string[], from: number, expectedIndex: number, currentLines: TextLines) {
  const candidates = [...currentLines.keys()].slice(from)
  return findBest(candidates, expectedIndex, (at) => countShared(below, currentLines, at, 1))
}

/** Returns the position with the most matching neighbours. Undefined if none has any. */
function findBest(candidates: readonly number[], expectedIndex: number, score: (at: number) => number) {
  const ranked = candidates.map((at) => ({ at, score: score(at), distance: Math.abs(at - expectedIndex) }))
  const [best] = ranked.filter(({ score }) => score > 0).sort((a, b) => b.score - a.score || a.distance - b.distance)
  return best?.at
}

/** Counts matching neighbours. Returns 0 if they are all blank, because blank lines are everywhere. */
function countShared(neighbours: readonly string[], currentLines: TextLines, from: number, step: 1 | -1) {
  let shared = 0
  while (shared < neighbours.length && neighbours[shared] === currentLines[from + step * shared]) shared++
  return hasText(neighbours.slice(0, shared)) ? shared : 0
}

/** Checks a value from another program or an older version. */
export const isAnchor = (value: unknown): value is LineAnchor =>
  isRecord(value) &&
  typeof value["count"] === "number" &&
  [value["lines"], value["above"], value["below"], value["removed"] ?? []].every(Array.isArray)

const startIndexOf = ({ start, end }: Lines) => Math.min(start, end) - 1

const hasText = (lines: TextLines) => lines.some((line) => line?.trim())

const findOccurrences = (lines: readonly string[], text: TextLines) =>
  text.flatMap((_, at) => (lines.every((line, offset) => text[at + offset] === line) ? at : []))

const isDistinct = (lines: readonly string[]) =>
  lines
    .join("")
    .trim()
    .replace(/\p{Script=Han}/gu, "$&  ").length >= DISTINCT_LENGTH

function knownLines(lines: TextLines) {
  const end = lines.indexOf(undefined)
  return lines.slice(0, end < 0 ? undefined : end).map((line) => truncateLine(line ?? ""))
}

const truncateIfKnown = (line: TextLines[number]) => line && truncateLine(line)

/** Truncates a line, but never inside a surrogate pair. Also removes a byte order mark. */
const truncateLine = (line: string) =>
  (line.length > MAX_LENGTH ? line.slice(0, MAX_LENGTH).replace(/\p{Surrogate}$/u, "") : line).replace("\uFEFF", "")

// Takes a command's changes out of a text that the user has written on since.

import { TextDiff } from "effect"

/** Long tables that differ much are compared roughly, so that more of the changes stay. */
const maxComparisons = 40_000_000

interface Remaining {
  readonly text: Buffer
  /** Whether changes were left, since the user has written at the same place, or may have made them. */
  readonly hasChanges: boolean
  /** Whether earlier lines are missing because of them. */
  readonly hasCuts: boolean
}

interface Versions {
  /** The text before and after the command. */
  readonly before: Buffer
  readonly after: Buffer
  readonly present: Buffer
}

/**
 * Compares whole lines, byte for byte. With `leavesAdditions`, new lines stay, and lines to which something was only added:
 * the user may have written that while the command ran.
 */
export function takeOutChanges({ before, after, present }: Versions, leavesAdditions: boolean): Remaining {
  const linesAfter = linesOf(after)
  const lines = linesOf(present)
  const placeOf = findPlaces(linesAfter, lines)
  const changes = listChanges(linesOf(before), linesAfter)
  const isAddition = ({ start, end, old }: LineChange) =>
    old.length === 0 || hasOnlyAdditions(old.join("\n"), linesAfter.slice(start, end).join("\n"))
  const isReversible = (change: LineChange) => {
    if (leavesAdditions && isAddition(change)) return false
    const { start, end } = change
    // A deleted line comes back if its neighbours still stand side by side.
    const [first, last] = start === end ? [start - 1, start] : [start, end - 1]
    return placeOf(last) - placeOf(first) === last - first
  }
  const { reversible = [], left = [] } = Object.groupBy(changes, (change) =>
    isReversible(change) ? "reversible" : "left"
  )

  const parts: (readonly string[])[] = []
  let next = 0
  for (const { start, end, old } of reversible) {
    parts.push(lines.slice(next, placeOf(start)), old)
    next = placeOf(start) + end - start
  }
  const text = [...parts, lines.slice(next)].flat().join("\n")
  return { text: Buffer.from(text, "latin1"), hasChanges: left.length > 0, hasCuts: !left.every(isAddition) }
}

/** Without line ends: what is written after the last line doesn't change that line. */
const linesOf = (text: Buffer) => text.toString("latin1").split("\n")

const compareLines = (before: readonly string[], after: readonly string[]) =>
  TextDiff.diff(before, after, { maxEdits: Math.ceil(maxComparisons / (before.length + after.length)) })

/** Returns the function that finds a line in the other text. Its result is NaN if the line is no longer there. */
function findPlaces(lines: readonly string[], others: readonly string[]) {
  const places = new Map([
    [-1, -1],
    [lines.length, others.length]
  ])
  let index = 0
  let place = 0
  for (const { _tag, items } of compareLines(lines, others)) {
    if (_tag === "Equal") for (const offset of items.keys()) places.set(index + offset, place + offset)
    if (_tag !== "Insert") index += items.length
    if (_tag !== "Delete") place += items.length
  }
  return (line: number) => places.get(line) ?? NaN
}

/** Lines of the later text that stand in the place of old ones. */
interface LineChange {
  readonly start: number
  end: number
  readonly old: readonly string[]
}

function listChanges(before: readonly string[], after: readonly string[]) {
  const changes: LineChange[] = []
  let index = 0
  let isNext = false
  for (const { _tag, items } of compareLines(before, after)) {
    if (_tag === "Delete") changes.push({ start: index, end: index, old: items })
    if (_tag === "Insert" && !isNext) changes.push({ start: index, end: index, old: [] })
    if (_tag !== "Delete") index += items.length
    if (_tag === "Insert") changes.at(-1)!.end = index
    isNext = _tag === "Delete"
  }
  return changes.flatMap(splitIntoLines)
}

/** If there are as many lines as before, each of them is a change of its own. */
function splitIntoLines(change: LineChange): readonly LineChange[] {
  const { start, end, old } = change
  if (end - start !== old.length) return [change]
  return old.map((line, index) => ({ start: start + index, end: start + index + 1, old: [line] }))
}

/** Whether the later text is the old one with something added at one place. */
function hasOnlyAdditions(old: string, later: string) {
  let same = 0
  while (same < old.length && old[same] === later[same]) same++
  return later.length > old.length && later.endsWith(old.slice(same))
}

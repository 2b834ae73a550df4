// Finds the position of a suggested edit in a text that may have changed since. An ambiguous edit has no position.

import { splitsSurrogatePair, type TextRange } from "#common/latex/change.ts"

export interface ReviewPlace {
  /** In code points. Only a hint, which counts if the text there is what the edit expects. */
  start: number
  end: number
  /** Empty for an insertion. */
  oldText: string
  anchorBefore: string
  anchorAfter: string
}

export const locateLatexReview = (text: string, place: ReviewPlace) => locateLatexReviews(text, [place])[0]

/** Returns a range or undefined for each edit. */
export function locateLatexReviews(text: string, places: readonly ReviewPlace[]) {
  const ranges = findPlaces(text, places)
  return places.map(({ oldText }, index) => {
    const range = ranges[index]
    if (!oldText) return range
    // The old text must still be at this position. If it was edited or deleted, an equal text elsewhere doesn't count.
    const { from, to } = range ?? { from: 0, to: text.length }
    const offset = onlyOccurrence(text.slice(from, to), oldText)
    return offset === undefined ? undefined : { from: from + offset, to: from + offset + oldText.length }
  })
}

/**
 * Returns the range between the context of each edit, whether it still contains the old text or not. Undefined if the
 * context itself has changed. The offsets of all edits are converted in one pass over the text.
 */
export function findPlaces(text: string, places: readonly ReviewPlace[]) {
  const offsets = unitOffsets(
    text,
    places.flatMap(({ start, end }) => [start, end])
  )
  return places.map((place): TextRange | undefined => {
    const from = offsets.get(place.start)
    const to = offsets.get(place.end)
    const hint = from !== undefined && to !== undefined && from <= to ? { from, to } : undefined
    return place.oldText ? findReplacement(text, place, hint) : findInsertion(text, place, hint)
  })
}

/** Maps each code point offset within the text to its UTF-16 offset. */
export function unitOffsets(text: string, points: readonly number[]) {
  const offsets = new Map<number, number>()
  let [point, unit] = [0, 0]
  for (const target of points.filter(Number.isSafeInteger).sort((left, right) => left - right)) {
    for (; point < target && unit < text.length; point++) unit += splitsSurrogatePair(text, unit + 1) ? 2 : 1
    if (point === target) offsets.set(target, unit)
  }
  return offsets
}

/** Returns the offset of the searched text if it occurs exactly once. Overlapping occurrences count separately. */
export function onlyOccurrence(text: string, searched: string) {
  const first = searched ? text.indexOf(searched) : -1
  return first >= 0 && !text.includes(searched, first + 1) ? first : undefined
}

function findReplacement(text: string, { oldText, anchorBefore, anchorAfter }: ReviewPlace, hint?: TextRange) {
  const isAnchored = anchorBefore !== "" || anchorAfter !== ""
  const isExact =
    hint &&
    (isAnchored || text.slice(hint.from, hint.to) === oldText) &&
    text.endsWith(anchorBefore, hint.from) &&
    text.startsWith(anchorAfter, hint.to)
  if (isExact) return hint
  const from = isAnchored ? pointBetween(text, anchorBefore, oldText + anchorAfter) : undefined
  if (from !== undefined) return { from, to: from + oldText.length }
  return anchorBefore && anchorAfter ? rangeBetween(text, anchorBefore, anchorAfter) : undefined
}

/** One of the two texts must occur only once. Of the other, the nearest occurrence counts. */
function rangeBetween(text: string, before: string, after: string): TextRange | undefined {
  const first = onlyOccurrence(text, before)
  const last = onlyOccurrence(text, after)
  const from = (first ?? text.lastIndexOf(before, (last ?? -1) - before.length)) + before.length
  const to = first === undefined ? (last ?? -1) : text.indexOf(after, from)
  return from >= before.length && from <= to ? { from, to } : undefined
}

/** An insertion has no old text that could confirm the offsets, so they are used only in an empty file. */
function findInsertion(text: string, { anchorBefore, anchorAfter }: ReviewPlace, hint?: TextRange) {
  const point = text === "" ? hint?.from : pointBetween(text, anchorBefore, anchorAfter)
  return point === undefined ? undefined : { from: point, to: point }
}

function pointBetween(text: string, before: string, after: string) {
  const index = onlyOccurrence(text, before + after)
  return index === undefined ? undefined : index + before.length
}

// Where a proposed edit applies in a text that may have changed since. What is ambiguous has no place.

import { splitsPair, type TextRange } from "#common/latex/change.ts"

export interface ReviewPlace {
  /** In code points. Only a hint: it decides when the text there is what the proposal expects. */
  start: number
  end: number
  /** Empty for an insertion. */
  oldText: string
  anchorBefore: string
  anchorAfter: string
}

export const locateLatexReview = (text: string, place: ReviewPlace) => locateLatexReviews(text, [place])[0]

/** One range or nothing for each proposal. */
export function locateLatexReviews(text: string, places: readonly ReviewPlace[]) {
  const ranges = findPlaces(text, places)
  return places.map(({ oldText }, index) => {
    const range = ranges[index]
    if (!oldText) return range
    // Between its surroundings the old text may have been edited, or deleted. A twin elsewhere is another text.
    const { from, to } = range ?? { from: 0, to: text.length }
    const offset = onlyOccurrence(text.slice(from, to), oldText)
    return offset === undefined ? undefined : { from: from + offset, to: from + offset + oldText.length }
  })
}

/**
 * What stands between the surroundings of each proposal, be it still the old text or not. Nothing where the surroundings
 * themselves have changed. The text is walked once for the offsets of all proposals.
 */
export function findPlaces(text: string, places: readonly ReviewPlace[]) {
  const offsets = unitOffsets(
    text,
    places.flatMap(({ start, end }) => [start, end])
  )
  return places.map((place): TextRange | undefined => {
    const [from, to] = [offsets.get(place.start), offsets.get(place.end)]
    const hint = from !== undefined && to !== undefined && from <= to ? { from, to } : undefined
    return place.oldText ? findReplacement(text, place, hint) : findInsertion(text, place, hint)
  })
}

/** The UTF-16 offset of each code point offset that lies within the text. */
export function unitOffsets(text: string, points: readonly number[]) {
  const offsets = new Map<number, number>()
  let [point, unit] = [0, 0]
  for (const wanted of points.filter(Number.isSafeInteger).sort((left, right) => left - right)) {
    for (; point < wanted && unit < text.length; point++) unit += splitsPair(text, unit + 1) ? 2 : 1
    if (point === wanted) offsets.set(wanted, unit)
  }
  return offsets
}

/** Where the searched text begins, if it does so in exactly one place. Overlapping occurrences count. */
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

/** One of the two must occur only once; the other is then the nearest. */
function rangeBetween(text: string, before: string, after: string): TextRange | undefined {
  const [first, last] = [onlyOccurrence(text, before), onlyOccurrence(text, after)]
  const from = (first ?? text.lastIndexOf(before, (last ?? -1) - before.length)) + before.length
  const to = first === undefined ? (last ?? -1) : text.indexOf(after, from)
  return from >= before.length && from <= to ? { from, to } : undefined
}

/** No old text could confirm the offsets, so they count only in an empty file. */
function findInsertion(text: string, { anchorBefore, anchorAfter }: ReviewPlace, hint?: TextRange) {
  const point = text === "" ? hint?.from : pointBetween(text, anchorBefore, anchorAfter)
  return point === undefined ? undefined : { from: point, to: point }
}

function pointBetween(text: string, before: string, after: string) {
  const index = onlyOccurrence(text, before + after)
  return index === undefined ? undefined : index + before.length
}

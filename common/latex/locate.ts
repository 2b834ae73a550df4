// Where a proposed edit applies in a text that may have changed since. What is ambiguous has no place.

import { splitsPair, type TextRange } from "./change.ts"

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

/** One range or nothing for each proposal. The text is walked once for the offsets of all of them. */
export function locateLatexReviews(text: string, places: readonly ReviewPlace[]) {
  const offsets = unitOffsets(
    text,
    places.flatMap(({ start, end }) => [start, end])
  )
  return places.map((place): TextRange | undefined => {
    const [from, to] = [offsets.get(place.start), offsets.get(place.end)]
    const hint = from !== undefined && to !== undefined && from <= to ? { from, to } : undefined
    if (place.oldText) return locateReplacement(text, place, hint)
    const point = locateInsertion(text, place, hint)
    return point === undefined ? undefined : { from: point, to: point }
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

function locateReplacement(text: string, { oldText, anchorBefore, anchorAfter }: ReviewPlace, hint?: TextRange) {
  const isExact =
    hint &&
    text.slice(hint.from, hint.to) === oldText &&
    text.endsWith(anchorBefore, hint.from) &&
    text.startsWith(anchorAfter, hint.to)
  if (isExact) return hint
  const from = onlyOccurrence(text, oldText) ?? pointBetween(text, anchorBefore, oldText + anchorAfter)
  return from === undefined ? undefined : { from, to: from + oldText.length }
}

/** No old text could confirm the offsets, so they count only in an empty file. */
function locateInsertion(text: string, { anchorBefore, anchorAfter }: ReviewPlace, hint?: TextRange) {
  return text === "" ? hint?.from : pointBetween(text, anchorBefore, anchorAfter)
}

function pointBetween(text: string, before: string, after: string) {
  const index = onlyOccurrence(text, before + after)
  return index === undefined ? undefined : index + before.length
}

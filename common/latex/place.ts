// Describes a range of a text by its context, and updates it while the text is edited.

import { splitsSurrogatePair, type TextChange, type TextRange } from "#common/latex/change.ts"
import { findPlaces, onlyOccurrence, type ReviewPlace } from "#common/latex/locate.ts"

/** The changes of one edit, in order. Their offsets refer to the text before the edit. */
export type Edit = readonly PlacedChange[]

interface PlacedChange extends TextChange {
  /** Set if this change accepts a suggestion: its position among the suggestions for the same point. */
  sequence?: number
}

interface Pending {
  place: ReviewPlace
  sequence?: number | undefined
}

/** The length of the context in code points. The longer ones are needed only for repetitive texts, such as tables. */
const ANCHOR_WIDTHS = [40, 160, 640, 2560]

export function placeOf(text: string, { from, to }: TextRange): ReviewPlace {
  const oldText = text.slice(from, to)
  let [anchorBefore, anchorAfter] = ["", ""]
  for (const width of ANCHOR_WIDTHS) {
    anchorBefore = text.slice(offsetByCodePoints(text, from, -width), from)
    anchorAfter = text.slice(to, offsetByCodePoints(text, to, width))
    if (onlyOccurrence(text, anchorBefore + oldText + anchorAfter) !== undefined) break
  }
  const start = codePointCount(text.slice(0, from))
  return { start, end: start + codePointCount(oldText), oldText, anchorBefore, anchorAfter }
}

/**
 * Updates the positions of pending suggestions after some edits. If the old text was edited or deleted, the position of
 * the remaining text is kept, so that the suggestion applies again after an undo. A suggestion without a position is
 * returned unchanged.
 */
export function followEdits(pending: readonly Pending[], before: string, after: string, edits: readonly Edit[]) {
  const ranges = findPlaces(
    before,
    pending.map(({ place }) => place)
  )
  return pending.map((item, index) => {
    const range = ranges[index]
    const movedRange = range && followRange(item, range, edits, (from, to) => after.slice(from, to))
    return movedRange ? { ...placeOf(after, movedRange), oldText: item.place.oldText } : item.place
  })
}

/** `slice` reads the text after the edits. Returns undefined for an insertion whose context was deleted. */
export function followRange(
  { place, sequence }: Pending,
  range: TextRange,
  edits: readonly Edit[],
  slice: (from: number, to: number) => string
) {
  if (place.oldText) return followText(place.oldText, range, edits, slice)
  const isAtLineStart = place.anchorBefore === "" || place.anchorBefore.endsWith("\n")
  return followPoint(range.from, edits, ({ sequence: accepted }) =>
    sequence === undefined || accepted === undefined ? isAtLineStart : sequence < accepted
  )
}

function followText(
  oldText: string,
  range: TextRange,
  edits: readonly Edit[],
  slice: (from: number, to: number) => string
) {
  let [inner, outer] = [range, range]
  for (const edit of edits) {
    inner = { from: movedOffset(inner.from, edit, 1), to: movedOffset(inner.to, edit, -1) }
    outer = { from: movedOffset(outer.from, edit, -1), to: movedOffset(outer.to, edit, 1) }
  }
  if (slice(inner.from, inner.to) === oldText) return inner
  const offset = onlyOccurrence(slice(outer.from, outer.to), oldText)
  if (offset === undefined) return outer
  return { from: outer.from + offset, to: outer.from + offset + oldText.length }
}

/**
 * An insertion of whole lines stays at the beginning of its line, before text that is typed there. Any other insertion
 * stays after such text.
 */
function followPoint(point: number, edits: readonly Edit[], goesBefore: (change: PlacedChange) => boolean) {
  for (const edit of edits) {
    let shift = 0
    for (const change of edit) {
      const { from, to, insert } = change
      if (from < point && point < to) return undefined
      if (from > point || (from === point && (to > point || goesBefore(change)))) break
      shift += insert.length - (to - from)
    }
    point += shift
  }
  return { from: point, to: point }
}

/** With side -1 the offset stays before text that is inserted or replaced there, with side 1 it moves after it. */
function movedOffset(offset: number, edit: Edit, side: -1 | 1) {
  let shift = 0
  for (const { from, to, insert } of edit) {
    if (offset < from || (offset === from && side < 0)) break
    if (offset < to || (offset === to && side < 0)) return from + shift + (side < 0 ? 0 : insert.length)
    shift += insert.length - (to - from)
  }
  return offset + shift
}

export const codePointCount = (text: string) => text.length - (text.match(/[\u{10000}-\u{10ffff}]/gu)?.length ?? 0)

/**
 * Returns the offset that is this many code points further on or, if negative, further back. Stops at the ends of the
 * text.
 */
export function offsetByCodePoints(text: string, offset: number, codePoints: number) {
  const direction = Math.sign(codePoints)
  const edge = direction < 0 ? 0 : text.length
  for (let remaining = Math.abs(codePoints); remaining > 0 && offset !== edge; remaining--)
    offset += direction * (splitsSurrogatePair(text, offset + direction) ? 2 : 1)
  return offset
}

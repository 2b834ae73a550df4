// How a range of a text is remembered, and what accepting some of a file's proposals does to the text and to the rest.

import { applyChanges, splitsPair, type TextChange, type TextRange } from "#common/latex/change.ts"
import { locateLatexReviews, onlyOccurrence, type ReviewPlace } from "#common/latex/locate.ts"

interface Proposed {
  place: ReviewPlace
  newText: string
}

/** In code points. More than the first is needed only where the text repeats itself, as in a table. */
const ANCHOR_WIDTHS = [40, 160, 640, 2560]

export function placeOf(text: string, { from, to }: TextRange): ReviewPlace {
  const oldText = text.slice(from, to)
  let [anchorBefore, anchorAfter] = ["", ""]
  for (const width of ANCHOR_WIDTHS) {
    anchorBefore = text.slice(stepped(text, from, -width), from)
    anchorAfter = text.slice(to, stepped(text, to, width))
    if (onlyOccurrence(text, anchorBefore + oldText + anchorAfter) !== undefined) break
  }
  const start = codePointCount(text.slice(0, from))
  return { start, end: start + codePointCount(oldText), oldText, anchorBefore, anchorAfter }
}

/** `pending` is in the order of proposing, which is also the order of insertions at one point. */
export function planAcceptance<Item extends Proposed>(
  text: string,
  pending: readonly Item[],
  chosen: ReadonlySet<Item>
) {
  const ranges = locateLatexReviews(
    text,
    pending.map(({ place }) => place)
  )
  const lost = pending.filter((item, index) => chosen.has(item) && !ranges[index])
  const located = pending
    .flatMap((item, index) => (ranges[index] ? [{ ...ranges[index], insert: item.newText, item }] : []))
    .sort((left, right) => left.from - right.from || left.to - right.to)

  const applied: (TextChange & { item: Item })[] = []
  for (const change of located)
    if (chosen.has(change.item) && !applied.some((other) => overlaps(other, change))) applied.push(change)

  // Left as they are, the others would lose their anchors to an accepted neighbour, or move to a twin of their text.
  const result = applyChanges(text, applied)
  const displaced: Item[] = []
  const moved: { item: Item; place: ReviewPlace }[] = []
  let shift = 0
  for (const change of located) {
    const { item, from, to, insert } = change
    if (applied.includes(change)) shift += insert.length - (to - from)
    else if (applied.some((other) => overlaps(other, change))) displaced.push(item)
    else moved.push({ item, place: placeOf(result, { from: from + shift, to: to + shift }) })
  }
  return { applied, lost, displaced, moved }
}

/** Ranges that only touch do not, nor does an insertion at the edge of a range. */
export const overlaps = (left: TextRange, right: TextRange) => left.from < right.to && right.from < left.to

export const codePointCount = (text: string) => text.length - (text.match(/[\u{10000}-\u{10ffff}]/gu)?.length ?? 0)

/** The offset that lies so many code points further on, or back, within the text. */
export function stepped(text: string, offset: number, codePoints: number) {
  const direction = Math.sign(codePoints)
  const edge = direction < 0 ? 0 : text.length
  for (let left = Math.abs(codePoints); left > 0 && offset !== edge; left--)
    offset += direction * (splitsPair(text, offset + direction) ? 2 : 1)
  return offset
}

// What accepting some of a file's proposals does to its text and to the other proposals.

import type { TextChange, TextRange } from "#common/latex/change.ts"
import { locateLatexReviews, type ReviewPlace } from "#common/latex/locate.ts"

interface Proposed {
  place: ReviewPlace
  newText: string
  sequence: number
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
    .flatMap((item, index) =>
      ranges[index] ? [{ ...ranges[index], insert: item.newText, sequence: item.sequence, item }] : []
    )
    .sort((left, right) => left.from - right.from || left.to - right.to)

  const applied: (TextChange & { sequence: number; item: Item })[] = []
  for (const change of located)
    if (chosen.has(change.item) && !applied.some((other) => overlaps(other, change))) applied.push(change)
  const displaced = located
    .filter((change) => !applied.includes(change) && applied.some((other) => overlaps(other, change)))
    .map(({ item }) => item)
  return { applied, lost, displaced }
}

/** Ranges that only touch do not, nor does an insertion at the edge of a range. */
export const overlaps = (left: TextRange, right: TextRange) => left.from < right.to && right.from < left.to

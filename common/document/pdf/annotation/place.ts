// Compares the places of annotations with those of the text on the page.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"
import { BOTTOM, isBlank } from "#common/document/pdf/text-item.ts"

export interface Box {
  left: number
  bottom: number
  right: number
  top: number
}

/** Whether the item is on a page that is read from the right. The places of all its items are mirrored. */
export const isMirrored = ({ transform }: TextItem) => transform[0] * transform[3] < transform[1] * transform[2]

export const mirror = <Place extends { left: number; right: number }>(place: Place): Place => ({
  ...place,
  left: -place.right,
  right: -place.left
})

/**
 * Turns and mirrors a rectangle of the page like the item, since what is printed sideways or read from the right has the
 * places of other text.
 */
export function turnLike(item: TextItem, rect: readonly number[]): Box {
  if (isMirrored(item)) return mirror(turnBy(-item.transform[0], -item.transform[1], rect))
  return turnBy(item.transform[0], item.transform[1], rect)
}

function turnBy(rightwards: number, upwards: number, rect: readonly number[]): Box {
  // By index, because taking an array apart is slow, and a large form compares hundreds of fields with all text.
  const x1 = rect[0]!
  const y1 = rect[1]!
  const x2 = rect[2]!
  const y2 = rect[3]!
  if (rightwards > Math.abs(upwards)) return { left: x1, bottom: y1, right: x2, top: y2 }
  if (-rightwards > Math.abs(upwards)) return { left: -x2, bottom: -y2, right: -x1, top: -y1 }
  return upwards > 0 ? { left: y1, bottom: -x2, right: y2, top: -x1 } : { left: -y2, bottom: x1, right: -y1, top: x2 }
}

/** How far above the baseline the middle of the letters is, in letter heights. */
export const MIDDLE = 0.3
export const middleOf = ({ transform, height }: TextItem): number => transform[BOTTOM] + height * MIDDLE

/** Returns the index of the last item that is drawn on the line of another. */
export function endOfLine(items: readonly TextItem[], start: number) {
  let end = start
  while (end >= 0 && !items[end]!.hasEOL && items[end + 1] && isOnLine(items[end + 1]!, items[start]!)) end++
  return end
}

export const isOnLine = (item: TextItem, other: TextItem) =>
  isBlank(item) || Math.abs(middleOf(item) - middleOf(other)) < other.height / 2

/** Returns -1 if all are infinite. */
export const indexOfLeast = (distances: readonly number[]) =>
  distances.reduce((least, distance, index) => (distance < (distances[least] ?? Infinity) ? index : least), -1)

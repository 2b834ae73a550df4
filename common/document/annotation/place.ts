// Compares the places of annotations with those of the text on the page.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"

export interface Box {
  left: number
  bottom: number
  right: number
  top: number
}

/** Turns a rectangle of the page like the item, whose place is that of horizontal text also if it is printed sideways. */
export function boxBeside({ transform }: TextItem, [x1, y1, x2, y2]: readonly number[]): Box {
  const [a, b, c, d] = transform as [number, number, number, number]
  const turns = a * d < b * c ? 0 : (Math.round(Math.atan2(b, a) / (Math.PI / 2)) + 4) % 4
  const [left, bottom, right, top] = [
    [x1, y1, x2, y2],
    [y1, -x2!, y2, -x1!],
    [-x2!, -y2!, -x1!, -y1!],
    [-y2!, x1, -y1!, x2]
  ][turns] as [number, number, number, number]
  return { left, bottom, right, top }
}

export const isBlank = ({ str }: TextItem) => str.trim() === ""
export const leftOf = ({ transform }: TextItem): number => transform[4]
export const rightOf = ({ transform, width }: TextItem): number => transform[4] + width
/** How far above the baseline the middle of the letters is, in letter heights. */
export const MIDDLE = 0.3
export const middleOf = ({ transform, height }: TextItem): number => transform[5] + height * MIDDLE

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

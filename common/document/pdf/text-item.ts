// The pieces of text on a PDF page, as pdf.js tells them, and where they are. Lines are horizontal, also if the page is not.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"

/** Where an item's transform tells its left end and its baseline. The other four numbers enlarge and turn it. */
export const [LEFT, BOTTOM] = [4, 5] as const

export const isBlank = ({ str }: TextItem) => str.trim() === ""
export const leftOf = ({ transform }: TextItem): number => transform[LEFT]
export const rightOf = ({ transform, width }: TextItem): number => transform[LEFT] + width
/** The baseline. */
export const bottomOf = ({ transform }: TextItem): number => transform[BOTTOM]
/** Whether it is neither turned nor mirrored. */
export const isUpright = ({ transform }: TextItem) => transform[1] === 0 && transform[0] > 0

/** Chinese punctuation fills half of its width. Where it is squeezed, the text beside it begins in the other half. */
const BLANK_AT_END = /[，。、；：？！．”’）》」』】〉〕］｝]\s*$/
const BLANK_AT_START = /^\s*[“‘（《「『【〈〔［｛]/

/** How far two pieces of a line can overlap without touching each other. */
export const blankBetween = (before: TextItem, item: TextItem) =>
  (BLANK_AT_END.test(before.str) ? before.height / 2 : 0) + (BLANK_AT_START.test(item.str) ? item.height / 2 : 0)

export const spaceBehind = (item: TextItem): TextItem => ({
  ...item,
  str: " ",
  width: 0,
  transform: item.transform.with(LEFT, rightOf(item)),
  hasEOL: false
})

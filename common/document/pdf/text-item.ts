// The pieces of text on a PDF page, as pdf.js tells them, and where they are. Lines are horizontal, also if the page is not.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"

export const isBlank = ({ str }: TextItem) => str.trim() === ""
export const leftOf = ({ transform }: TextItem): number => transform[4]
export const rightOf = ({ transform, width }: TextItem): number => transform[4] + width
/** The baseline. */
export const bottomOf = ({ transform }: TextItem): number => transform[5]

export const spaceBehind = (item: TextItem): TextItem => ({
  ...item,
  str: " ",
  width: 0,
  transform: item.transform.with(4, rightOf(item)),
  hasEOL: false
})

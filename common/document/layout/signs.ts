// Makes each large sign of a formula one piece of text. pdf.js joins it with letters of the same font, and TeX builds a tall
// root of several parts.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"

const LAST_SIGN = /\S\s*[√∑∏∐∫∬∭∮⋃⋂]$/u
/** In letter heights, as all lengths here. */
const SIGN_WIDTH = 0.9
/** Between the parts of a root. Lines of text are further apart. */
const MAX_STEP = 0.8
const SAME_PLACE = 0.01

export function separateSigns(items: readonly TextItem[]) {
  const separated: TextItem[] = []
  /** The part of a root that has been drawn last. */
  let part: TextItem | undefined
  for (const item of items) {
    if (item.str !== "√") separated.push(...separateLast(item))
    else if (!part || !isNextPart(item, part)) separated.push(item)
    if (item.str !== "") part = item.str === "√" ? item : undefined
  }
  return separated
}

function separateLast(item: TextItem): TextItem[] {
  const { str, width, height, transform } = item
  if (!LAST_SIGN.test(str) || transform[1] !== 0) return [item]
  const before = Math.max(width - SIGN_WIDTH * height, 0)
  const sign = { ...item, str: str.slice(-1), width: width - before }
  return [
    { ...item, str: str.slice(0, -1), width: before, hasEOL: false },
    { ...sign, transform: transform.with(4, transform[4] + before) }
  ]
}

/** TeX draws the parts from top to bottom. */
function isNextPart({ height, transform }: TextItem, { transform: above }: TextItem) {
  const step = (above[5] - transform[5]) / height
  return step > 0 && step < MAX_STEP && Math.abs(transform[4] - above[4]) < SAME_PLACE * height
}

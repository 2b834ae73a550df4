// Makes each large sign of a formula one piece of text. pdf.js joins it with letters of the same font, and TeX builds a tall
// root of several parts.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"

/** A root can end before the comma behind its last letter. */
const LAST_SIGN = /\S\s*[√∑∏∐∫∬∭∮⋃⋂]$|^\S{1,4}[,;]$/u
/** The usual widths, in letter heights, as all lengths here. */
const WIDTHS: Record<string, number> = { ",": 0.28, ";": 0.28, "∑": 1.05, "∫": 0.5 }
const OTHER_WIDTH = 0.95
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
  const sign = str.slice(-1)
  const before = Math.max(width - (WIDTHS[sign] ?? OTHER_WIDTH) * height, 0)
  return [
    { ...item, str: str.slice(0, -1), width: before, hasEOL: false },
    { ...item, str: sign, width: width - before, transform: transform.with(4, transform[4] + before) }
  ]
}

/** TeX draws the parts from top to bottom. */
function isNextPart({ height, transform }: TextItem, { transform: above }: TextItem) {
  const step = (above[5] - transform[5]) / height
  return step > 0 && step < MAX_STEP && Math.abs(transform[4] - above[4]) < SAME_PLACE * height
}

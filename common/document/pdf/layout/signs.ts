// Makes each large sign of a formula one piece of text. pdf.js joins it with letters of the same font, and TeX builds a tall
// root of several parts.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"
import { BOTTOM, bottomOf, isBlank, LEFT, leftOf, rightOf, spaceBehind } from "#common/document/pdf/text-item.ts"

/** A root can end before the comma behind its last letter. */
const LAST_SIGN = /\S\s*[√∑∏∐∫∬∭∮⋃⋂]$|^\S{1,4}[,;]$/u
/** The usual widths, in letter heights, as all lengths here. */
const WIDTHS: Record<string, number> = { ",": 0.28, ";": 0.28, "∑": 1.05, "∫": 0.5 }
const OTHER_WIDTH = 0.95
/** Between the parts of a root. Lines of text are further apart. */
const MAX_STEP = 0.8
/** Some fonts draw a bar twice in nearly the same place. */
const MIN_STEP = 0.3
const SAME_PLACE = 0.01
const BAR = /^[|‖∣∥]\s*$/
/** How far the middle of a tall bar is above its line. */
const MIDDLE = 0.25
const MIN_SPACE = 0.1

/** A bar with its upper and lower end. */
export interface TallBar extends TextItem {
  reach: { top: number; foot: number }
}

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
    { ...item, str: sign, width: width - before, transform: transform.with(LEFT, leftOf(item) + before) }
  ]
}

/** TeX draws the parts from top to bottom. */
function isNextPart(item: TextItem, above: TextItem) {
  const step = (bottomOf(above) - bottomOf(item)) / item.height
  return step > 0 && step < MAX_STEP && Math.abs(leftOf(item) - leftOf(above)) < SAME_PLACE * item.height
}

/**
 * Joins the parts of the tall bars of |a/b|, and puts each bar on the line of what is beside it. Returns the same items if there
 * are none.
 */
export function joinBars(items: readonly TextItem[]) {
  if (!items.some(({ str }) => BAR.test(str))) return items
  const joined: TextItem[] = []
  const bars = new Set<TextItem>()
  let top: TextItem | undefined
  let above: TextItem | undefined
  for (const item of items) {
    const isPart =
      top &&
      above?.str.trim() === item.str.trim() &&
      BAR.test(item.str) &&
      isNextPart(item, above) &&
      bottomOf(above) - bottomOf(item) > MIN_STEP * item.height
    if (isPart) {
      // These parts hang below their baselines. The last one ends where the baseline of another would be.
      const end = 2 * bottomOf(item) - bottomOf(above!)
      const transform = item.transform.with(BOTTOM, (bottomOf(top!) + end) / 2 - MIDDLE * item.height)
      // The last part can have a space behind it.
      const bar: TallBar = { ...top!, transform, hasEOL: item.hasEOL, reach: { top: bottomOf(top!), foot: end } }
      joined.splice(joined.findLastIndex((each) => !isBlank(each)))
      joined.push(bar)
      bars.add(bar)
    } else joined.push(item)
    if (!isPart && !isBlank(item)) top = item
    if (!isBlank(item)) above = item
  }
  return bars.size > 0 ? linkBars(joined, bars) : items
}

/** For pdf.js, a line ends at each part of a bar. */
function linkBars(items: readonly TextItem[], bars: ReadonlySet<TextItem>) {
  const linked: TextItem[] = []
  /** The last text, and the blanks behind it. */
  let last: TextItem | undefined
  let blanks: TextItem[] = []
  for (const item of items) {
    if (isBlank(item)) {
      blanks.push(item)
      continue
    }
    const isBeside =
      last !== undefined &&
      (bars.has(last) || bars.has(item)) &&
      Math.abs(bottomOf(item) - bottomOf(last)) < item.height / 2 &&
      leftOf(item) > rightOf(last) - MIN_SPACE * item.height
    if (last && isBeside) {
      linked.push({ ...last, hasEOL: false })
      if (leftOf(item) - rightOf(last) > MIN_SPACE * item.height) linked.push(spaceBehind(last))
    } else linked.push(...(last ? [last] : []), ...blanks)
    last = item
    blanks = []
  }
  return [...linked, ...(last ? [last] : []), ...blanks]
}

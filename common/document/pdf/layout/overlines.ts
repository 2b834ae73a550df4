// Restores the line above a letter, without which a mean would be read as a single value.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"
import { meets } from "#common/document/pdf/layout/bars.ts"
import { gapBetween, type Text, widthOf } from "#common/document/pdf/layout/pieces.ts"
import type { Rule } from "#common/document/pdf/layout/rules.ts"
import { bottomOf } from "#common/document/pdf/text-item.ts"

const LETTER = /^\p{L}$/u
/** How far the line is above the baseline, in letter heights, as all lengths here. */
const RISE = { from: 0.45, to: 0.95 }
/** How far the ends of the line are from those of the letter. */
const MAX_SHIFT = 0.25
/** How far the bar of a root begins from the end of its sign, in points. */
const ROOT_SHIFT = 0.6
/** What is closer to the line stands above the bar of a fraction, or is underlined. */
const MIN_DISTANCE = 0.25

/** Returns the letters with a line above them, and how they are written. */
export function findOverlines(texts: readonly Text[], rules: readonly Rule[]) {
  const overlined = new Map<TextItem, TextItem>()
  const roots = texts.filter(({ item }) => item.str.trim() === "√")
  const isRoot = (rule: Rule) => rule.isRoot || roots.some(({ right }) => Math.abs(right - rule.left) < ROOT_SHIFT)
  const lines = rules.filter((rule) => widthOf(rule) > 2 * (rule.top - rule.foot) && !isRoot(rule))
  for (const text of texts) {
    if (!LETTER.test(text.item.str.trim())) continue
    const isAbove = (rule: Rule) => {
      const rise = (rule.foot - bottomOf(text.item)) / text.height
      const shift = Math.max(Math.abs(rule.left - text.left), Math.abs(rule.right - text.right)) / text.height
      return rise > RISE.from && rise < RISE.to && shift < MAX_SHIFT
    }
    const line = lines.find((rule) => isAbove(rule) && !rules.some((other) => meets(other, rule)))
    const isTouched = (other: Text) =>
      other !== text &&
      gapBetween(other, text) < 0 &&
      other.top > line!.top &&
      other.foot - line!.top < MIN_DISTANCE * text.height
    if (line && !texts.some(isTouched))
      overlined.set(text.item, { ...text.item, str: text.item.str.replace(/\p{L}/u, "$&\u0304").normalize() })
  }
  return overlined
}

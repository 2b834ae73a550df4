// Finds the raised and lowered characters of a PDF page by their size and place: exponents, indices, footnote marks.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"
import { blankBetween, BOTTOM, bottomOf, isBlank, leftOf, rightOf } from "#common/document/pdf/text-item.ts"
import { closeMark, lower, raise } from "#common/document/raised.ts"

/** In letter heights of the text beside the character, as all lengths here. */
interface Range {
  from: number
  to: number
}

/** The letters beside a large initial are smaller. */
const SIZE: Range = { from: 0.45, to: 0.85 }
const RAISED: Range = { from: 0.2, to: 0.75 }
const LOWERED: Range = { from: -0.4, to: -0.08 }
const GAP: Range = { from: -0.15, to: 0.45 }
/** An exponent or an index touches its base, and a fraction doesn't touch what is before it. */
const MAX_TOUCHING_GAP = 0.08

/** Replaces raised and lowered items by marks such as `^{−5}`, which are on the baseline of their line. */
export function markScripts(items: readonly TextItem[]) {
  const marked: TextItem[] = []
  /** The last item that is neither raised nor lowered. */
  let base: TextItem | undefined
  let index = 0
  while (index < items.length) {
    const item = items[index]!
    const script = isBlank(item) ? undefined : findScript(items, index, base)
    const isBehindScript = !script && base && !isBlank(item) && isNextOnLine(item, base, marked)
    if (base && (script?.isBehindBase || isBehindScript)) joinLine(marked, base)
    const next = script?.item ?? (isBehindScript ? { ...item, str: ` ${item.str}` } : item)
    marked.push(next)
    if (!script && !isBlank(item)) base = next
    index = script?.end ?? index + 1
  }
  return marked
}

/** Whether an item is on the line of the base, although pdf.js has ended it behind a script. */
function isNextOnLine(item: TextItem, base: TextItem, marked: readonly TextItem[]) {
  const last = marked.findLast((other) => !isBlank(other))!
  const gap = (leftOf(item) - rightOf(last)) / base.height
  return last !== base && marked.at(-1)!.hasEOL && isOnLine(item, base) && isWithin({ from: 0.1, to: 1 }, gap)
}

/** For pdf.js, a new line begins at an index below an exponent, and behind the exponent of an exponent. */
function joinLine(marked: TextItem[], base: TextItem) {
  for (let index = marked.lastIndexOf(base) + 1; index < marked.length; index++)
    marked[index] = { ...marked[index]!, hasEOL: false }
}

/** Compares an item with the text before it and, as in ¹⁴C, with the text behind it. */
function findScript(items: readonly TextItem[], index: number, before: TextItem | undefined) {
  const first = items[index]!
  const gap = before ? gapBetween(before, first) : 0
  // In the logo of LaTeX, the raised A begins within the L.
  const shift = before ? Math.abs(bottomOf(first) - bottomOf(before)) : 0
  if (before && shift < before.height && isWithin({ from: -1, to: GAP.from }, gap / before.height)) return undefined
  const markBehind = before && markOf(first, before, gap)
  const isBehindBase = markBehind && !isOperator(before!, items, index) && !isFraction(before!, items, index)
  const { text, last, end } = readScript(items, index)
  const next = last.hasEOL ? undefined : items.slice(end, end + 2).find((item) => !isBlank(item))
  const mark = isBehindBase ? markBehind : next && markOf(first, next, leftOf(next) - rightOf(last))
  // An index is always behind its base. What is lowered before other text is the limit of a sum, or half a fraction.
  if (!mark || (mark === lower && !isBehindBase)) return undefined
  const transform = first.transform.with(BOTTOM, bottomOf(isBehindBase ? before! : next!))
  const [digit = ""] = items[end] && items[end].height > last.height ? (/^\d/.exec(items[end].str) ?? []) : []
  const item = { ...last, str: closeMark(mark(text), digit), width: rightOf(last) - leftOf(first), transform }
  return { item, end, isBehindBase }
}

function gapBetween(before: TextItem, item: TextItem) {
  const gap = leftOf(item) - rightOf(before)
  return gap < 0 ? Math.min(gap + blankBetween(before, item), 0) : gap
}

function markOf(item: TextItem, base: TextItem, gap: number) {
  const { height } = base
  if (!isWithin(SIZE, item.height / height) || !isWithin(GAP, gap / height)) return undefined
  const shift = (bottomOf(item) - bottomOf(base)) / height
  if (isWithin(RAISED, shift)) return raise
  return isWithin(LOWERED, shift) ? lower : undefined
}

/** Reads the items on the same baseline, with exponents of their own. */
function readScript(items: readonly TextItem[], index: number) {
  let last = items[index]!
  let { str: text } = last
  let end = index + 1
  while (!last.hasEOL && items[end] && !isBlank(items[end]!)) {
    const item = items[end]!
    const gap = leftOf(item) - rightOf(last)
    const mark = markOf(item, last, gap)
    const isBeside = isOnLine(item, last) && isWithin(GAP, gap / last.height)
    if (!mark && !isBeside) break
    const inner = mark && readScript(items, end)
    text += inner ? mark(inner.text) : item.str
    end = inner?.end ?? end + 1
    last = inner ? { ...last, width: rightOf(inner.last) - leftOf(last), hasEOL: inner.last.hasEOL } : item
  }
  return { text, last, end }
}

/** In some fonts, ∑ and ∫ hang from a baseline far above that of the line. What follows below it are their limits. */
function isOperator(base: TextItem, items: readonly TextItem[], index: number) {
  if (bottomOf(items[index]!) > bottomOf(base)) return false
  const next = items.slice(index + 1, index + 8).find((item) => item.height > base.height * SIZE.to)
  if (!next || leftOf(next) < rightOf(base) || leftOf(next) - rightOf(base) > 2 * base.height) return false
  return isWithin({ from: 0.5, to: 2 }, (bottomOf(base) - bottomOf(next)) / base.height)
}

function isFraction(base: TextItem, items: readonly TextItem[], index: number) {
  const item = items[index]!
  const isStacked = (other: TextItem) =>
    !isBlank(other) &&
    isWithin(SIZE, other.height / base.height) &&
    leftOf(other) < rightOf(item) &&
    leftOf(item) < rightOf(other) &&
    Math.abs(bottomOf(other) - bottomOf(item)) > item.height / 2
  const other = items.slice(Math.max(0, index - 2), index + 4).find(isStacked)
  return other !== undefined && Math.min(leftOf(item), leftOf(other)) - rightOf(base) > base.height * MAX_TOUCHING_GAP
}

const isWithin = ({ from, to }: Range, value: number) => value >= from && value <= to
const isOnLine = (item: TextItem, other: TextItem) => Math.abs(bottomOf(item) - bottomOf(other)) < other.height * 0.05

// Writes the remarks on a page into its text, as those of Word documents: marked passages, and comments with their authors.

import type { PDFPageProxy, TextItem } from "pdfjs-dist/types/src/display/api.js"
import { writeComment } from "#common/document/comment.ts"
import {
  endOfLine,
  indexOfLeast,
  isMirrored,
  middleOf,
  mirror,
  turnLike
} from "#common/document/pdf/annotation/place.ts"
import type { Annotation } from "#common/document/pdf/annotation/read.ts"
import { type Letter, lettersOf } from "#common/document/pdf/letters.ts"
import { bottomOf, isBlank, leftOf, rightOf } from "#common/document/pdf/text-item.ts"

/** Something to be written between two characters of an item. */
interface Mark {
  text: string
  item: TextItem
  offset: number
  /** Whether it belongs to the character behind it. */
  isOpening: boolean
}

/** The flags of annotations that nobody sees, or only on paper. */
const [HIDDEN, PRINT_ONLY] = [0x02, 0x20]

/** Stand for the marks while the text is laid out. No font has these characters. */
const FIRST_PLACEHOLDER = 0x10_00_00

/** What doesn't change when lines are joined, and exponents are marked. */
const LETTER = /[^\s{}-]/u
const LETTERS = /[^\s{}-]/gu

export interface PageText {
  page: PDFPageProxy
  items: readonly TextItem[]
  /** What `layOut` makes of the items. */
  text: string
  layOut: (items: readonly TextItem[]) => string
}

/**
 * The marks can't be in the text from the start: they would be between the parts of a broken word, and a Chinese line that
 * ends with one would be joined with a blank.
 */
export async function writeRemarks({ page, items, text, layOut }: PageText, remarks: readonly Annotation[]) {
  const letters = items.length > 0 ? await lettersOf(page) : []
  const marks: Mark[] = []
  /** The comments on a page without text. */
  const loose: string[] = []
  const ids = new Set(remarks.map(({ id }) => id))
  const isReply = ({ inReplyTo, replyType }: Annotation) => replyType !== "Group" && inReplyTo && ids.has(inReplyTo)
  for (const remark of remarks.filter((each) => isShown(each) && !isReply(each))) {
    const comment = commentsOn(remark, remarks)
    const found = marksOf(remark, comment, items, letters)
    if (found.length > 0) marks.push(...found)
    else if (comment) loose.push(comment)
  }
  const marked = insertMarks(text, layOut(withPlaceholders(items, marks)), marks)
  return [marked, ...loose].filter(Boolean).join("\n")
}

const isShown = ({ annotationFlags }: Annotation) => (annotationFlags & (HIDDEN | PRINT_ONLY)) === 0

/** Returns the comment of a remark, and the replies to it. */
function commentsOn(remark: Annotation, all: readonly Annotation[]): string {
  // pdf.js gives each part of a group the text of the first.
  const text = remark.replyType === "Group" ? "" : textOf(remark)
  const replies = all.filter(
    ({ inReplyTo, replyType, state }) => inReplyTo === remark.id && replyType !== "Group" && !state
  )
  const comment = text && writeComment(remark.titleObj?.str, text)
  return [comment, ...replies.map((reply) => commentsOn(reply, all))].join("")
}

function textOf({ subtype, it, contentsObj, richText, textContent }: Annotation) {
  const text = contentsObj?.str.trim() || richText?.str.trim() || textContent?.join(" ").trim()
  if (text) return text
  if (subtype === "Stamp") return "[Stamp]"
  return subtype === "Ink" && it !== "InkHighlight" ? "[Drawing]" : ""
}

function marksOf(remark: Annotation, comment: string, items: readonly TextItem[], letters: readonly Letter[]): Mark[] {
  const [start, end] = remark.subtype === "StrikeOut" ? ["{--", "--}"] : ["{==", "==}"]
  const passages = passagesIn(regionsOf(remark), items, letters)
  if (passages.length === 0) return comment ? placeNote(remark, comment, items, letters) : []
  return passages.flatMap((passage, index) => [
    { text: start!, item: passage.first.item, offset: passage.first.from, isOpening: true },
    {
      text: index === passages.length - 1 ? end + comment : end!,
      item: passage.last.item,
      offset: passage.last.to,
      isOpening: false
    }
  ])
}

const ENCLOSING = new Set(["Square", "Circle", "Polygon"])
/** The coordinates of a line's four corners. */
const LINE_NUMBERS = 8

/** The rectangles of the marked lines, or of what a shape surrounds. */
function regionsOf({ subtype, quadPoints, rect }: Annotation) {
  const points = [...(quadPoints ?? [])]
  const lines = Array.from({ length: points.length / LINE_NUMBERS }, (_, index) =>
    points.slice(index * LINE_NUMBERS, (index + 1) * LINE_NUMBERS)
  )
  // pdf.js begins with the upper left corner, and ends with the lower right one.
  if (lines.length > 0) return lines.map(([left, top, , , , , right, bottom]) => [left!, bottom!, right!, top!])
  return ENCLOSING.has(subtype) ? [rect] : []
}

interface Span {
  item: TextItem
  from: number
  to: number
}

/** Each passage is a part of the text without a gap. */
function passagesIn(regions: readonly (readonly number[])[], items: readonly TextItem[], letters: readonly Letter[]) {
  const passages: { first: Span; last: Span }[] = []
  /** The passage to which the next item belongs if it is marked from its beginning. */
  let open: (typeof passages)[number] | undefined
  let last: TextItem | undefined
  for (const item of regions.length > 0 ? items : []) {
    if (isBlank(item) || (last && isDrawnAgain(item, last))) continue
    last = item
    const ends = regions
      .map((region) => turnLike(item, region))
      .filter(
        ({ bottom, top, left, right }) =>
          middleOf(item) > bottom && middleOf(item) < top && leftOf(item) < right && rightOf(item) > left
      )
      .map(({ left, right }) => [offsetAt(item, left, letters), offsetAt(item, right, letters)] as const)
      .filter(([from, to]) => LETTER.test(item.str.slice(from, to)))
    const span = { item, from: Math.min(...ends.map(([from]) => from)), to: Math.max(...ends.map(([, to]) => to)) }
    if (ends.length > 0 && open && span.from === 0) open.last = span
    else if (ends.length > 0) passages.push((open = { first: span, last: span }))
    if (ends.length === 0 || span.to < item.str.trimEnd().length) open = undefined
  }
  return passages
}

/** Some programs draw bold text twice. */
const isDrawnAgain = (item: TextItem, last: TextItem) =>
  item.str.trim() === last.str.trim() &&
  Math.abs(leftOf(item) - leftOf(last)) < item.height / 4 &&
  middleOf(item) === middleOf(last)

/** Returns how many characters of an item are to the left of a place. */
function offsetAt(item: TextItem, place: number, letters: readonly Letter[]) {
  const placed = isMirrored(item) ? letters.map(mirror) : letters
  const own = placed.filter(({ left, right, bottom }) => {
    const distance = Math.max(leftOf(item) - left, right - rightOf(item), Math.abs(bottom - bottomOf(item)))
    return distance < item.height * MAX_SHIFT
  })
  // What was filled into a form has no letters.
  if (own.length === 0) return place > (leftOf(item) + rightOf(item)) / 2 ? item.str.length : 0
  const before = own.filter(({ left, right }) => (left + right) / 2 < place)
  const count = before.reduce((sum, { text }) => sum + text.length, 0)
  if (before.length === own.length) return item.str.trimEnd().length
  const last = [...item.str.matchAll(/\S/g)][count - 1]
  return last ? last.index + 1 : 0
}

/** Places are rounded. In letter heights. */
const MAX_SHIFT = 0.05

/** Notes stand beside a line, or above its letters. */
function placeNote(
  { subtype, rect }: Annotation,
  text: string,
  items: readonly TextItem[],
  letters: readonly Letter[]
): Mark[] {
  const item = items[indexOfLeast(items.map((each) => (isBlank(each) ? Infinity : distanceTo(each, rect))))]
  if (!item) return []
  const { left, right, bottom, top } = turnLike(item, rect)
  if (middleOf(item) < bottom || middleOf(item) > top) {
    const last = items[endOfLine(items, items.indexOf(item))]!
    return [{ text, item: last, offset: last.str.length, isOpening: false }]
  }
  const middle = (left + right) / 2
  const place = offsetAt(item, middle, letters)
  // Only the sign for an insertion is meant to be within a word.
  const isExact = subtype === "Caret" || middle < leftOf(item)
  const [rest = ""] = isExact ? [] : (/^[^\s\p{sc=Han}\p{P}]*/u.exec(item.str.slice(place)) ?? [])
  const offset = place + rest.length
  return [{ text, item, offset, isOpening: offset === 0 }]
}

/** Lines count more than columns: a note in the margin belongs to the text beside it. */
function distanceTo(item: TextItem, rect: readonly number[]) {
  const { left, right, bottom, top } = turnLike(item, rect)
  const along = Math.max(leftOf(item) - right, left - rightOf(item), 0)
  return along + 10 * Math.max(Math.abs(middleOf(item) - (bottom + top) / 2) - item.height / 2, 0)
}

function withPlaceholders(items: readonly TextItem[], marks: readonly Mark[]) {
  const ofItem = Map.groupBy(marks.keys(), (index) => marks[index]!.item)
  return items.map((item) => {
    let str = ""
    let end = 0
    for (const index of ofItem.get(item)?.toSorted((one, other) => marks[one]!.offset - marks[other]!.offset) ?? []) {
      const { offset } = marks[index]!
      str += item.str.slice(end, offset) + String.fromCodePoint(FIRST_PLACEHOLDER + index)
      end = offset
    }
    return str ? { ...item, str: str + item.str.slice(end) } : item
  })
}

/** Follows the text with placeholders letter by letter to find their places in the text without them. */
function insertMarks(text: string, withPlaceholders: string, marks: readonly Mark[]) {
  const letters = Array.from(text.matchAll(LETTERS), ({ index: start, 0: letter }) => ({
    letter,
    start,
    end: start + letter.length
  }))
  /** The marks, with the number of letters before each. */
  const found: { mark: Mark; lettersBefore: number; matchedBefore: number }[] = []
  let count = 0
  let matched = 0
  for (const character of withPlaceholders) {
    const mark = marks[character.codePointAt(0)! - FIRST_PLACEHOLDER]
    if (mark) found.push({ mark, lettersBefore: count, matchedBefore: matched })
    else if (LETTER.test(character)) {
      count++
      if (character === letters[matched]?.letter) matched++
    }
  }
  // With a placeholder in it, bold text that is drawn twice is read twice.
  const isWhole = matched === letters.length
  const inserted = found.map(({ mark, lettersBefore, matchedBefore }) => {
    const next = isWhole ? matchedBefore : lettersBefore
    const place = mark.isOpening ? startAt(text, letters[next]?.start) : endAt(text, letters[next - 1]?.end)
    return { text: mark.text, isOpening: mark.isOpening, place }
  })
  inserted.sort((one, other) => one.place - other.place || Number(one.isOpening) - Number(other.isOpening))
  let result = ""
  let end = 0
  for (const { text: mark, place } of inserted) {
    result += text.slice(end, place) + mark
    end = place
  }
  return result + text.slice(end)
}

/** Marks stay outside of an exponent such as `^{10}`. */
const startAt = (text: string, start = text.length) =>
  start - /[\^_]?\{?$/.exec(text.slice(0, start).slice(-2))![0].length
const endAt = (text: string, end = 0) => (text[end] === "}" ? end + 1 : end)

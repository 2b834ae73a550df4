// Puts what was filled into a form among the pieces of the page's text, beside the labels.

import type { TextItem } from "pdfjs-dist/types/src/display/api.js"
import {
  type Box,
  turnLike,
  endOfLine,
  indexOfLeast,
  isOnLine,
  MIDDLE,
  middleOf
} from "#common/document/pdf/annotation/place.ts"
import type { Field, Signature } from "#common/document/pdf/annotation/read.ts"
import { BOTTOM, isBlank, LEFT, leftOf, rightOf, spaceBehind } from "#common/document/pdf/text-item.ts"

/** The `fontName` of entries. */
export const ENTRY_FONT = "entry"

interface Entry {
  text: string
  rect: readonly number[]
}

/** In letter heights, as all lengths here. How much of a high field is beside its label. */
const MAX_LABEL_DEPTH = 2
/** How far a label, or another cell of a table, is to the left of a field. */
const MAX_GAP = 25
/** The same to the right of a check box. */
const MAX_GAP_BEHIND = 3
/** Columns are further apart than this. A field is mostly as wide as its column. */
const COLUMN_GAP = 1
/** How far a label can reach into its field. */
const MAX_OVERLAP = 0.5

/** What is printed where something is to be filled in. */
const BLANKS = /[_＿]{2,}|[□☐❏]/g

export function entriesOf(fields: readonly Field[], signatures: readonly Signature[]): Entry[] {
  return fields
    .filter(({ hidden, password }) => !hidden && !password)
    .map((field) => ({ text: valueOf(field, signatures).trim().replace(/\s+/g, " "), rect: field.rect }))
    .filter(({ text }) => text !== "")
}

function valueOf(field: Field, signatures: readonly Signature[]) {
  const { fieldType, fieldValue: value, pushButton, options } = field
  if (fieldType === "Sig") return describeSignature(signatures.find((signature) => isOf(signature, field)))
  // Without the empty boxes, it would be unclear whether a tick belongs to the word before or behind it.
  if (fieldType === "Btn" && !pushButton) return isChosen(field) ? "☑" : "☐"
  if (fieldType === "Btn" || value === null) return ""
  const shown = (each: string) => options?.find(({ exportValue }) => exportValue === each)?.displayValue ?? each
  return [value].flat().map(shown).join(", ")
}

const isChosen = ({ fieldValue, exportValue, buttonValue }: Field) =>
  fieldValue !== null && fieldValue !== "Off" && fieldValue === (exportValue ?? buttonValue)

/** The name of a field begins with those of the groups that it belongs to. */
const isOf = ({ id, fieldName }: Signature, field: Field) =>
  id.startsWith(`${field.id}:`) || (fieldName !== "" && `.${field.fieldName}`.endsWith(`.${fieldName}`))

function describeSignature(signature: Signature | undefined) {
  if (!signature) return ""
  const date = /^D:(\d{4})(\d\d)(\d\d)/
    .exec(signature.signingTime ?? "")
    ?.slice(1)
    .join("-")
  return `[${["Digital signature", signature.signerName, date].filter(Boolean).join(", ")}]`
}

/** Entries that are already printed on the page are left out. */
export function insertEntries(items: readonly TextItem[], entries: readonly Entry[]) {
  const all = [...items]
  const fromTop = entries.toSorted((one, other) => topOf(other) - topOf(one))
  for (const entry of fromTop) if (!isPrinted(entry, items)) insertEntry(all, entry)
  return all
}

const topOf = ({ rect }: Entry) => rect[3]!

function isPrinted({ text, rect }: Entry, items: readonly TextItem[]) {
  const printed = items.map((item) => {
    const { left, right, bottom, top } = turnLike(item, rect)
    if (middleOf(item) < bottom || middleOf(item) > top) return ""
    const edges = edgesOf(item)
    const start = edges.findLastIndex((edge) => edge <= left)
    const end = edges.findIndex((edge) => edge >= right)
    return item.str.slice(Math.max(start, 0), end < 0 ? undefined : end)
  })
  return printed.join("").replace(/\s/g, "").includes(text.replace(/\s/g, ""))
}

function insertEntry(items: TextItem[], { text, rect }: Entry) {
  const beside = [...items.keys()].filter((index) => isBeside(items[index]!, rect))
  const before = lastBefore(items, beside, rect)
  const behind = firstBehind(items, beside, rect)
  const gapOf = (index: number) => (items[index] ? gapBetween(items[index], rect) : Infinity)
  const isBefore = before >= 0 && gapOf(before) <= gapOf(behind)
  const near = isBefore ? before : behind >= 0 ? behind : nearestAbove(items, rect)
  const base = items[near] ?? UPRIGHT
  const box = turnLike(base, rect)
  if (isBefore && fillBlank(items, before, text, box)) return
  const entry = itemOf(text, base, box)
  if (isBefore) return insertBehind(items, before, entry)
  if (behind >= 0) return void items.splice(behind, 0, entry, spaceBehind(entry))
  // A line of its own.
  const end = endOfLine(items, near)
  if (items[end]) items[end] = { ...items[end], hasEOL: true }
  const middle = Math.max((box.bottom + box.top) / 2, box.top - base.height)
  const transform = entry.transform.with(BOTTOM, middle - base.height * MIDDLE)
  items.splice(end + 1, 0, { ...entry, transform, hasEOL: true })
}

function gapBetween(item: TextItem, rect: readonly number[]) {
  const { left, right } = turnLike(item, rect)
  return Math.max(leftOf(item) - right, left - rightOf(item), 0)
}

/** Returns the label, or another entry on the line, after which an entry comes. */
function lastBefore(items: readonly TextItem[], beside: readonly number[], rect: readonly number[]) {
  const before = beside.filter((index) => {
    const item = items[index]!
    const distance = turnLike(item, rect).left - leftOf(item)
    return distance > -item.height * MAX_OVERLAP && distance - item.width < item.height * MAX_GAP
  })
  return before.reduce((last, index) => (leftOf(items[index]!) >= leftOf(items[last]!) ? index : last), before[0] ?? -1)
}

/** Returns the label of a check box. */
const firstBehind = (items: readonly TextItem[], beside: readonly number[], rect: readonly number[]) =>
  beside.find((index) => {
    const item = items[index]!
    const gap = leftOf(item) - turnLike(item, rect).right
    return gap > -item.height * MAX_OVERLAP && gap < item.height * MAX_GAP_BEHIND
  }) ?? -1

function isBeside(item: TextItem, rect: readonly number[]) {
  const { bottom, top } = turnLike(item, rect)
  const depth = top - middleOf(item)
  return !isBlank(item) && middleOf(item) > bottom && depth > 0 && depth < item.height * MAX_LABEL_DEPTH
}

/** Returns -1 if there is nothing above. */
const nearestAbove = (items: readonly TextItem[], rect: readonly number[]) =>
  indexOfLeast(
    items.map((item) => {
      const distance = middleOf(item) - turnLike(item, rect).top
      return isBlank(item) || distance < 0 ? Infinity : distance + gapBetween(item, rect)
    })
  )

function insertBehind(items: TextItem[], index: number, entry: TextItem) {
  const before = items[index]!
  const next = items[index + 1]
  const isWithinLine = !before.hasEOL && next && !isBlank(next) && isOnLine(next, before)
  const inserted = [
    spaceBehind(before),
    { ...entry, hasEOL: before.hasEOL },
    ...(isWithinLine ? [spaceBehind(entry)] : [])
  ]
  items.splice(index, 1, { ...before, hasEOL: false }, ...inserted)
}

/** Writes an entry in place of the line, or of the empty box, that is printed for it. */
function fillBlank(items: TextItem[], index: number, text: string, box: Box) {
  const item = items[index]!
  const edges = edgesOf(item)
  const overlapOf = ({ start, end }: { start: number; end: number }) =>
    Math.min(edges[end]!, box.right) - Math.max(edges[start]!, box.left)
  const [blank] = Array.from(item.str.matchAll(BLANKS), ({ index: start, 0: { length } }) => ({
    start,
    end: start + length
  }))
    .filter((each) => overlapOf(each) > 0)
    .sort((one, other) => overlapOf(other) - overlapOf(one))
  if (!blank) return false
  const part = (str: string, left: number, right: number): TextItem => ({
    ...item,
    str,
    width: right - left,
    transform: item.transform.with(LEFT, left),
    hasEOL: false
  })
  const parts = [
    part(item.str.slice(0, blank.start), edges[0]!, edges[blank.start]!),
    { ...part(` ${text} `, edges[blank.start]!, edges[blank.end]!), fontName: ENTRY_FONT },
    part(item.str.slice(blank.end), edges[blank.end]!, edges.at(-1)!)
  ].filter(({ str }) => str !== "")
  items.splice(index, 1, ...parts.with(-1, { ...parts.at(-1)!, hasEOL: item.hasEOL }))
  return true
}

/** Estimates where each character begins, and the last one ends. */
function edgesOf(item: TextItem) {
  const widths = Array.from({ length: item.str.length }, (_, index) => (item.str[index]! < "\u1100" ? 1 : 2))
  const total = widths.reduce((sum, width) => sum + width, 0)
  let place = leftOf(item)
  return [place, ...widths.map((width) => (place += (item.width * width) / total))]
}

/** Like its field, so that the entries of a table keep their columns. */
function itemOf(str: string, base: TextItem, { left, right }: Box): TextItem {
  const margin = Math.min((base.height * COLUMN_GAP) / 2, (right - left) / 4)
  const transform = base.transform.with(LEFT, left + margin)
  return { ...base, str, width: right - left - 2 * margin, transform, dir: "ltr", fontName: ENTRY_FONT, hasEOL: false }
}

/** Stands for the text of a page that has none. */
const UPRIGHT: TextItem = {
  str: "",
  dir: "ltr",
  width: 0,
  height: 10,
  transform: [10, 0, 0, 10, 0, 0],
  fontName: "",
  hasEOL: false
}

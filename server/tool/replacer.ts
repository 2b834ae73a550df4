// Models seldom repeat a text to the letter. Each replacer finds the places that the text of an edit may mean, from the
// strictest reading to the loosest.

import { TextDiff } from "effect"
import { isSimilar } from "#server/tool/similarity.ts"

export interface Edit {
  readonly old: string
  readonly new: string
}

/** A piece of a file, and what is to stand there. */
export interface Place {
  readonly start: number
  readonly end: number
  readonly text: string
}

export interface TextLines {
  readonly text: string
  readonly lines: ReadonlyArray<string>
  /** Where each line begins in the text. */
  readonly starts: ReadonlyArray<number>
}

export type Replacer = (file: TextLines, edit: Edit) => Iterable<Place>

export const toLines = (text: string): TextLines => {
  const lines = text.split("\n")
  let start = 0
  const starts = lines.map((line) => (start += line.length + 1) - line.length - 1)
  return { text, lines, starts }
}

/** The text as it is. */
export const SimpleReplacer: Replacer = function* (file, edit) {
  for (const start of occurrences(file.text, edit.old)) {
    yield { start, end: start + edit.old.length, text: edit.new }
  }
}

/** Whole lines that stand further to the left or to the right. */
export const IndentationFlexibleReplacer: Replacer = function* (file, edit) {
  const old = searchLines(edit)
  const shiftOf = (line: number, index: number) => indentation(file.lines[line]!) - indentation(old[index]!)
  for (const first of trimmedRuns(file, old)) {
    const shifts = old.flatMap((text, index) => (isBlank(text) ? [] : [shiftOf(first + index, index)]))
    if (shifts.every((shift) => shift === shifts[0])) yield linesAt(file, first, old.length, edit)
  }
}

/** Whole lines, whatever white space stands around each. */
export const LineTrimmedReplacer: Replacer = function* (file, edit) {
  const old = searchLines(edit)
  for (const first of trimmedRuns(file, old)) yield linesAt(file, first, old.length, edit)
}

/** The same words in whole lines or within one, whatever white space stands between them. */
export const WhitespaceNormalizedReplacer: Replacer = function* (file, edit) {
  const wanted = collapse(edit.old)
  const lines = file.lines.map(collapse)
  yield* linesOfWords(file, lines, wanted, edit)
  if (!edit.old.includes("\n")) yield* wordsWithinLines(file, lines, wanted, withoutPadding(edit))
}

const linesOfWords = function* (file: TextLines, lines: ReadonlyArray<string>, wanted: string, edit: Edit) {
  let words = ""
  const starts = new Map<number, number>()
  const ends = new Map<number, number>()
  for (const [index, line] of lines.entries()) {
    if (line === "") continue
    starts.set(words.length, index)
    words += line
    ends.set(words.length, index)
    words += " "
  }
  for (const found of occurrences(words, wanted)) {
    const first = starts.get(found)
    const last = ends.get(found + wanted.length)
    if (first !== undefined && last !== undefined) yield linesAt(file, first, last - first + 1, edit)
  }
}

const wordsWithinLines = function* (file: TextLines, lines: ReadonlyArray<string>, wanted: string, edit: Edit) {
  const pattern = new RegExp(wanted.split(" ").map(escapePattern).join("\\s+"), "g")
  for (const [index, line] of lines.entries()) {
    if (line === wanted || !line.includes(wanted)) continue
    for (const match of file.lines[index]!.matchAll(pattern)) {
      const start = file.starts[index]! + match.index
      yield { start, end: start + match[0].length, text: edit.new }
    }
  }
}

/** Some models escape line breaks and quotes once too often, and then in both texts. */
export const EscapeNormalizedReplacer: Replacer = function* (file, edit) {
  const old = unescape(edit.old)
  if (old !== edit.old) yield* SimpleReplacer(file, { old, new: unescape(edit.new) })
}

/** The text without the white space at its ends. */
export const TrimmedBoundaryReplacer: Replacer = function* (file, edit) {
  const trimmed = withoutPadding(edit)
  if (trimmed.old !== edit.old) yield* SimpleReplacer(file, trimmed)
}

/** As many lines, of which the first and the last are the same and the others similar. */
export const BlockAnchorReplacer: Replacer = (file, edit) => blocks(file, edit, (pairs) => pairs.every(areSimilar))

/** As many lines, of which the first, the last and at least half of the others are the same. */
export const ContextAwareReplacer: Replacer = (file, edit) =>
  blocks(file, edit, (pairs) => 2 * pairs.filter(([actual, expected]) => actual === expected).length >= pairs.length)

type Pair = readonly [actual: string, expected: string]
const areSimilar = ([actual, expected]: Pair) => isSimilar(actual, expected)

const blocks = function* (file: TextLines, edit: Edit, isMeant: (pairs: ReadonlyArray<Pair>) => boolean) {
  const old = searchLines(edit)
  const wanted = old.map((line) => line.trim())
  const last = wanted.length - 1
  if (last < 2 || wanted[0] === "" || wanted[last] === "") return
  for (let first = 0; first + last < file.lines.length; first++) {
    if (file.lines[first]!.trim() !== wanted[0] || file.lines[first + last]!.trim() !== wanted[last]) continue
    const block = file.lines.slice(first, first + wanted.length)
    const pairs = block.map((line, index): Pair => [line.trim(), wanted[index]!]).slice(1, last)
    if (!isMeant(pairs.filter(([actual, expected]) => actual !== "" || expected !== ""))) continue
    const text = rewrite(block, old, edit.new.split("\n"))
    if (text !== undefined) yield linesAt(file, first, wanted.length, { ...edit, new: text })
  }
}

/**
 * Does to the lines of a file what turns the old lines into the new ones. What the model leaves alone stays as the file
 * has it; nothing when a line would go that the model did not quote.
 */
const rewrite = (block: ReadonlyArray<string>, old: ReadonlyArray<string>, changed: ReadonlyArray<string>) => {
  const result: Array<string> = []
  let line = 0
  for (const run of TextDiff.diff(old, changed, { maxEdits: 1000 })) {
    if (run._tag === "Insert") {
      result.push(...run.items)
      continue
    }
    const own = block.slice(line, (line += run.items.length))
    if (run._tag === "Equal") result.push(...own)
    else if (!own.every((actual, index) => isSimilar(actual.trim(), run.items[index]!.trim()))) return undefined
  }
  return result.join("\n")
}

/** Where the lines stand one after the other, apart from white space at their ends. */
const trimmedRuns = function* (file: TextLines, old: ReadonlyArray<string>) {
  const lines = file.lines.map((line) => line.trim())
  const text = `\n${lines.join("\n")}\n`
  const wanted = `\n${old.map((line) => line.trim()).join("\n")}\n`
  let line = 0
  let start = 0
  for (const found of occurrences(text, wanted)) {
    while (start < found) start += lines[line++]!.length + 1
    yield line
  }
}

/** Also those that overlap. */
const occurrences = function* (text: string, wanted: string) {
  for (let found = text.indexOf(wanted); found !== -1; found = text.indexOf(wanted, found + 1)) yield found
}

/** A line feed at the end of the search text closes its last line and begins no other. */
const searchLines = ({ old }: Edit) => (old.endsWith("\n") ? old.slice(0, -1) : old).split("\n")

const linesAt = (file: TextLines, first: number, count: number, edit: Edit): Place => {
  const last = first + count - 1
  const end = file.starts[last]! + file.lines[last]!.length
  const start = file.starts[first]!
  if (edit.old.endsWith("\n")) return { start, end: Math.min(end + 1, file.text.length), text: edit.new }
  // In a file whose lines end in different ways, the carriage return belongs to the line's end.
  return { start, end: file.lines[last]!.endsWith("\r") ? end - 1 : end, text: edit.new }
}

const withoutPadding = (edit: Edit): Edit => {
  const old = edit.old.trim()
  const before = edit.old.slice(0, edit.old.length - edit.old.trimStart().length)
  const after = edit.old.slice(before.length + old.length)
  const changed = edit.new.startsWith(before) ? edit.new.slice(before.length) : edit.new
  return { old, new: changed.endsWith(after) ? changed.slice(0, changed.length - after.length) : changed }
}

const indentation = (line: string) => line.length - line.trimStart().length

const escaped: Readonly<Record<string, string>> = { n: "\n", t: "\t", r: "\r" }
const unescape = (text: string) =>
  text.replace(/\\([ntr'"`\\$\n])/g, (_, character: string) => escaped[character] ?? character)

const escapePattern = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&")
const collapse = (text: string) => text.replace(/\s+/g, " ").trim()
const isBlank = (text: string) => text.trim() === ""

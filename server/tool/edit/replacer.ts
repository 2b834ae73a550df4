// Models often quote a text inexactly. Each replacer finds the places that a quotation may mean. Those in this file
// tolerate different white space and escapes, but no different words.

import { escapePattern } from "#common/text/escape-pattern.ts"

export interface Edit {
  readonly old: string
  readonly new: string
}

/** A range of the file and the text to put there. */
export interface Place {
  readonly start: number
  readonly end: number
  readonly text: string
  /** The file's lines that the edit would change although the model has misquoted them. */
  readonly misquoted?: string
}

export interface TextLines {
  readonly text: string
  readonly lines: readonly string[]
  /** The offset of each line in the text. */
  readonly starts: readonly number[]
}

export type Replacer = (file: TextLines, edit: Edit) => Iterable<Place>

export function toLines(text: string): TextLines {
  const lines = text.split("\n")
  const starts: number[] = []
  let next = 0
  for (const line of lines) {
    starts.push(next)
    next += line.length + "\n".length
  }
  return { text, lines, starts }
}

/** Matches the exact text. */
export const SimpleReplacer: Replacer = function* (file, edit) {
  for (const start of occurrences(file.text, edit.old)) {
    yield { start, end: start + edit.old.length, text: edit.new }
  }
}

/** Matches whole lines that are all indented by the same amount more or less. */
export const IndentationFlexibleReplacer: Replacer = function* (file, edit) {
  const old = searchLines(edit)
  const shiftOf = (line: number, index: number) => indentation(file.lines[line]!) - indentation(old[index]!)
  for (const first of findLineRuns(file, old, trim)) {
    const shifts = old.flatMap((text, index) => (isBlank(text) ? [] : [shiftOf(first + index, index)]))
    if (shifts.every((shift) => shift === shifts[0])) yield linesAt(file, first, old.length, edit)
  }
}

/** Matches whole lines, ignoring white space at their ends. */
export const LineTrimmedReplacer: Replacer = function* (file, edit) {
  const old = searchLines(edit)
  for (const first of findLineRuns(file, old, trim)) yield linesAt(file, first, old.length, edit)
}

/** Matches the same words, in whole lines or within one, ignoring the white space between them. */
export const WhitespaceNormalizedReplacer: Replacer = function* (file, edit) {
  const wanted = collapseSpace(edit.old)
  const lines = file.lines.map(collapseSpace)
  yield* linesOfWords(file, lines, wanted, edit)
  yield* wordsWithinLines(file, lines, wanted, withoutPadding(edit))
}

const linesOfWords = function* (file: TextLines, lines: readonly string[], wanted: string, edit: Edit) {
  const quotedCount = searchLines(edit).length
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
    if (first === undefined || last === undefined) continue
    // A match over more lines than were quoted is skipped: replacing it would join lines, and even paragraphs.
    if (last - first < quotedCount) yield linesAt(file, first, last - first + 1, edit)
  }
}

const wordsWithinLines = function* (file: TextLines, lines: readonly string[], wanted: string, edit: Edit) {
  const pattern = new RegExp(wanted.split(" ").map(escapePattern).join("\\s+"), "g")
  for (const [index, line] of lines.entries()) {
    if (line === wanted || !line.includes(wanted)) continue
    for (const match of file.lines[index]!.matchAll(pattern)) {
      const start = file.starts[index]! + match.index
      yield { start, end: start + match[0].length, text: edit.new }
    }
  }
}

/** Matches a quotation with needless escapes, such as "\\n" for a line break, or without those that the file has. */
export const EscapeNormalizedReplacer: Replacer = function* (file, edit) {
  // The new text is not unescaped: "\times" doesn't contain a tab.
  const plain = { ...edit, old: unescape(edit.old) }
  if (file.text.includes(plain.old)) return yield* SimpleReplacer(file, plain)
  const old = searchLines(edit)
  // An escaped line break in the file must not split its line.
  const read = (line: string) => unescape(line).replaceAll("\n", "\\n")
  for (const first of findLineRuns(file, old, read)) yield linesAt(file, first, old.length, edit)
}

/** Matches the text without the white space at its ends. */
export const TrimmedBoundaryReplacer: Replacer = function* (file, edit) {
  const trimmed = withoutPadding(edit)
  if (trimmed.old !== edit.old) yield* SimpleReplacer(file, trimmed)
}

/** Yields the first line of each match after both sides have been normalised with `read`. */
const findLineRuns = function* (file: TextLines, old: readonly string[], read: (line: string) => string) {
  const lines = file.lines.map(read)
  const text = `\n${lines.join("\n")}\n`
  const wanted = `\n${old.map(read).join("\n")}\n`
  let line = 0
  let start = 0
  for (const found of occurrences(text, wanted)) {
    while (start < found) start += lines[line++]!.length + 1
    yield line
  }
}

/** Includes overlapping occurrences. */
const occurrences = function* (text: string, wanted: string) {
  for (let found = text.indexOf(wanted); found !== -1; found = text.indexOf(wanted, found + 1)) yield found
}

/** The quoted lines. A line feed at the end doesn't add an empty line. */
export const searchLines = ({ old }: Edit) => (old.endsWith("\n") ? old.slice(0, -1) : old).split("\n")

export function linesAt(file: TextLines, first: number, count: number, edit: Edit): Place {
  const last = first + count - 1
  const end = file.starts[last]! + file.lines[last]!.length
  const start = file.starts[first]!
  if (edit.old.endsWith("\n")) return { start, end: Math.min(end + 1, file.text.length), text: edit.new }
  // In a file with mixed line endings, the carriage return is part of the line ending and stays.
  return { start, end: file.lines[last]!.endsWith("\r") ? end - 1 : end, text: edit.new }
}

/** Removes the quotation's outer white space from the new text too, which would otherwise be doubled. */
function withoutPadding(edit: Edit): Edit {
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

const collapseSpace = (text: string) => text.replace(/\s+/g, " ").trim()
const trim = (text: string) => text.trim()
const isBlank = (text: string) => text.trim() === ""

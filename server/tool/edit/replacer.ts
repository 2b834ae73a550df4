// Models seldom repeat a text to the letter. Each replacer finds the places that the text of an edit may mean; these
// allow for other white space and other escapes, but for no other word.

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
  readonly lines: readonly string[]
  /** Where each line begins in the text. */
  readonly starts: readonly number[]
}

export type Replacer = (file: TextLines, edit: Edit) => Iterable<Place>

export function toLines(text: string): TextLines {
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
  for (const first of runs(file, old, trim)) {
    const shifts = old.flatMap((text, index) => (isBlank(text) ? [] : [shiftOf(first + index, index)]))
    if (shifts.every((shift) => shift === shifts[0])) yield linesAt(file, first, old.length, edit)
  }
}

/** Whole lines, whatever white space stands around each. */
export const LineTrimmedReplacer: Replacer = function* (file, edit) {
  const old = searchLines(edit)
  for (const first of runs(file, old, trim)) yield linesAt(file, first, old.length, edit)
}

/** The same words in whole lines or within one, whatever white space stands between them. */
export const WhitespaceNormalizedReplacer: Replacer = function* (file, edit) {
  const wanted = collapse(edit.old)
  const lines = file.lines.map(collapse)
  yield* linesOfWords(file, lines, wanted, edit)
  yield* wordsWithinLines(file, lines, wanted, withoutPadding(edit))
}

const linesOfWords = function* (file: TextLines, lines: readonly string[], wanted: string, edit: Edit) {
  const quoted = searchLines(edit).length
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
    // More lines than were quoted would be joined, and paragraphs with them.
    if (last - first < quoted) yield linesAt(file, first, last - first + 1, edit)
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

/** Some models escape line breaks and quotes once too often, and some leave out the escapes that the file has. */
export const EscapeNormalizedReplacer: Replacer = function* (file, edit) {
  // The new text stays as it is: "\times" holds no tab.
  const plain = { ...edit, old: unescape(edit.old) }
  if (file.text.includes(plain.old)) return yield* SimpleReplacer(file, plain)
  const old = searchLines(edit)
  // An escaped line break stays within its line.
  const read = (line: string) => unescape(line).replaceAll("\n", "\\n")
  for (const first of runs(file, old, read)) yield linesAt(file, first, old.length, edit)
}

/** The text without the white space at its ends. */
export const TrimmedBoundaryReplacer: Replacer = function* (file, edit) {
  const trimmed = withoutPadding(edit)
  if (trimmed.old !== edit.old) yield* SimpleReplacer(file, trimmed)
}

/** Where the lines stand one after the other, when both sides are read in the given way. */
const runs = function* (file: TextLines, old: readonly string[], read: (line: string) => string) {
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

/** Also those that overlap. */
const occurrences = function* (text: string, wanted: string) {
  for (let found = text.indexOf(wanted); found !== -1; found = text.indexOf(wanted, found + 1)) yield found
}

/** A line feed at the end of the search text closes its last line and begins no other. */
export const searchLines = ({ old }: Edit) => (old.endsWith("\n") ? old.slice(0, -1) : old).split("\n")

export function linesAt(file: TextLines, first: number, count: number, edit: Edit): Place {
  const last = first + count - 1
  const end = file.starts[last]! + file.lines[last]!.length
  const start = file.starts[first]!
  if (edit.old.endsWith("\n")) return { start, end: Math.min(end + 1, file.text.length), text: edit.new }
  // In a file whose lines end in different ways, the carriage return belongs to the line's end.
  return { start, end: file.lines[last]!.endsWith("\r") ? end - 1 : end, text: edit.new }
}

/** White space that is not looked for is not put in either, or it would stand there twice. */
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

const escapePattern = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&")
const collapse = (text: string) => text.replace(/\s+/g, " ").trim()
const trim = (text: string) => text.trim()
const isBlank = (text: string) => text.trim() === ""

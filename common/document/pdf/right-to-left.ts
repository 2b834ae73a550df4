// Puts Hebrew and Arabic text into the order in which it is read. A PDF tells only where each character is printed, and what
// pdf.js makes of that depends on how a program divides its lines.

import type { PDFPageProxy, TextItem } from "pdfjs-dist/types/src/display/api.js"
import { type Letter, lettersOf } from "#common/document/pdf/letters.ts"
import { bottomOf, isBlank, LEFT, leftOf, rightOf } from "#common/document/pdf/text-item.ts"

interface Character {
  /** A ligature and a letter with accents have several. */
  text: string
  left: number
  right: number
  item: TextItem
}

/** Items on a line without a wide gap between them. */
interface Segment {
  items: TextItem[]
  left: number
  right: number
}

const LETTER = /[\p{L}&&[\p{scx=Hebr}\p{scx=Arab}\p{scx=Syrc}\p{scx=Thaa}\p{scx=Nkoo}]]/v
const LETTERS = new RegExp(LETTER, "gv")
const ARABIC = /[\p{L}&&\p{scx=Arab}]/v
/** pdf.js changes the order of a text with one of these, such as an Arabic digit. */
const REORDERED = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/
/** Vowels and accents, which stand above or below their letters. */
const MARKS = /^\s*[\p{M}&&[\p{scx=Hebr}\p{scx=Arab}\p{scx=Syrc}\p{scx=Thaa}\p{scx=Nkoo}]]+\s*$/v

/** In letter heights, as all lengths here. A wider gap separates two cells of a table. */
const MAX_GAP = 1
const MIN_SPACE = 0.1
/** The same as a share of the usual one of a text. */
const MIN_SHARE_OF_SPACE = 0.5
/** How far exponents and indices are from the baseline. */
const MAX_SHIFT = 0.6
/** How far a vowel can be from the edge of its letter. */
const MAX_MARK_GAP = 0.3
/** How far an item can be from its first letter. pdf.js takes vowels to have no width. */
const MAX_DIFFERENCE = { x: 0.5, y: 0.05 }
/** How far apart bold text is drawn again. */
const SAME_PLACE = 0.12
/** A line with a smaller share of letters in the direction of its page has the other one. */
const MIN_SHARE = 0.2

/**
 * A page that is read from the right is mirrored: what is read first is further left, as on all other pages. The transform of
 * its items tells it.
 */
export async function orderFromRight(page: PDFPageProxy, items: readonly TextItem[]) {
  if (!items.some(({ str }) => LETTER.test(str))) return items
  const unread = new Set(joinMarks(await lettersOf(page)))
  const isPageFromRight = (shareFromRight(items) ?? 0) >= 0.5
  const order = (segment: Segment) => {
    const share = shareFromRight(segment.items) ?? (isPageFromRight ? 1 : 0)
    const isFromRight = share > (isPageFromRight ? MIN_SHARE : 1 - MIN_SHARE)
    const ordered = share > 0 ? orderSegment(segment, isFromRight, unread) : segment.items
    return isPageFromRight ? ordered.map((item) => mirror(item, segment)) : ordered
  }
  return linesOf(items).flatMap((line) => {
    if (!isPageFromRight && !line.some(({ str }) => LETTER.test(str))) return line
    const segments = segmentsOf(line)
    return endLine((isPageFromRight ? segments.reverse() : segments).flatMap(order), line)
  })
}

/** Adds vowels to their letters. They are read behind these, but drawn before them where letters are drawn from left to right. */
function joinMarks(letters: readonly Letter[]) {
  const joined: Letter[] = []
  let marks: Letter[] = []
  for (const letter of letters) {
    if (MARKS.test(letter.text)) {
      marks.push(letter)
      continue
    }
    const last = joined.at(-1)
    const next = { ...letter }
    joined.push(next)
    for (const mark of marks) {
      const isDrawnBefore = !last || !isNear(mark, last) || last.left < next.left
      const base = last && !(isDrawnBefore && isNear(mark, next)) ? last : next
      base.text += mark.text
    }
    marks = []
  }
  if (joined.length > 0) joined.at(-1)!.text += marks.map(({ text }) => text).join("")
  return joined
}

const isNear = (mark: Letter, { left, right, bottom, size = 1 }: Letter) =>
  Math.max(left - mark.left, mark.left - right) < size * MAX_MARK_GAP && Math.abs(mark.bottom - bottom) < size

/** Returns undefined for a text without letters. */
function shareFromRight(items: readonly TextItem[]) {
  const text = items.map(({ str }) => str).join("")
  const all = text.match(/\p{L}/gu)
  return all ? (text.match(LETTERS)?.length ?? 0) / all.length : undefined
}

/** Returns the items that are drawn one after the other on about the same baseline. */
function linesOf(items: readonly TextItem[]) {
  const lines: TextItem[][] = []
  let base: TextItem | undefined
  for (const item of items) {
    const isOnLine = isBlank(item) || (base && isLevel(item, base))
    if (isOnLine && lines.length > 0) lines.at(-1)!.push(item)
    else lines.push([item])
    if (!isBlank(item) && !(isOnLine && base && base.height >= item.height)) base = item
  }
  return lines
}

const isLevel = (item: TextItem, base: TextItem) =>
  Math.abs(bottomOf(item) - bottomOf(base)) < Math.max(item.height, base.height) * MAX_SHIFT

const endLine = (items: readonly TextItem[], line: readonly TextItem[]) =>
  items.map((item, index) => ({
    ...item,
    hasEOL: index === items.length - 1 && line.some(({ hasEOL }) => hasEOL)
  }))

/** Returns the parts of a line from left to right. */
function segmentsOf(line: readonly TextItem[]) {
  const segments: Segment[] = []
  for (const item of line.filter((each) => !isBlank(each)).sort((one, other) => leftOf(one) - leftOf(other))) {
    const last = segments.at(-1)
    if (last && leftOf(item) - last.right < item.height * MAX_GAP) last.right = Math.max(last.right, rightOf(item))
    else segments.push({ items: [], left: leftOf(item), right: rightOf(item) })
  }
  for (const item of line) segments.findLast(({ left }) => left <= leftOf(item))?.items.push(item)
  return segments
}

function mirror(item: TextItem, { left, right }: Segment): TextItem {
  const [a, b, c, d, , bottom] = item.transform
  return { ...item, transform: [-a, -b, c, d, leftOf(item) - left - right, bottom] }
}

function orderSegment({ items }: Segment, isFromRight: boolean, unread: Set<Letter>) {
  const words = items
    .filter((item) => !isBlank(item))
    .flatMap((item) => wordsOf(item, unread))
    .sort(([one], [other]) => one!.left - other!.left)
    .filter((word, index, all) => !isDrawnAgain(word, all[index - 1]))
  const printed = words.flatMap((word, index) => [...spaceBetween(words[index - 1]?.at(-1), word[0]!), ...word])
  const read = turnBrackets(isFromRight ? readBackwards(printed) : changeRuns(printed, runsFromRight, readBackwards))
  const pieces: Character[][] = []
  for (const character of read) {
    if (character.item === pieces.at(-1)?.[0]!.item) pieces.at(-1)!.push(character)
    else pieces.push([character])
  }
  return pieces.map(joinCharacters)
}

function isDrawnAgain(word: readonly Character[], before: readonly Character[] = []) {
  const textOf = (characters: readonly Character[]) => characters.map(({ text }) => text).join("")
  const distance = word[0]!.left - (before[0]?.left ?? -Infinity)
  return distance < word[0]!.item.height * SAME_PLACE && textOf(word) === textOf(before)
}

function joinCharacters(characters: readonly Character[]): TextItem {
  const { item } = characters[0]!
  const { left, right } = edgesOf(characters)
  const str = characters.map(({ text }) => text).join("")
  return { ...item, str, dir: "ltr", width: right - left, transform: item.transform.with(LEFT, left) }
}

const edgesOf = (characters: readonly Character[]) => ({
  left: Math.min(...characters.map(({ left }) => left)),
  right: Math.max(...characters.map(({ right }) => right))
})

function spaceBetween(before: Character | undefined, { left, item }: Character): Character[] {
  const isSpace = before && (before.item === item || left - before.right > item.height * MIN_SPACE)
  return isSpace ? [{ text: " ", left: before.right, right: left, item: before.item }] : []
}

/** Returns the words of an item from left to right. */
function wordsOf(item: TextItem, unread: Set<Letter>): Character[][] {
  if (MARKS.test(item.str)) return []
  if (!REORDERED.test(item.str)) return estimateWords(item)
  const own = lettersIn(item, unread)
  // What pdf.js reads is right for the words of one language.
  if (!own) return [[{ text: item.str, left: leftOf(item), right: rightOf(item), item }]]
  for (const letter of own) unread.delete(letter)
  const characters = own
    .map(({ text, left, right }) => ({ text: text.normalize(), left, right, item }))
    .sort((one, other) => one.left + one.right - other.left - other.right)
  return splitAtGaps(characters, item.str.trim().match(/\s/g)?.length ?? 0)
}

function estimateWords(item: TextItem) {
  const width = item.width / item.str.length
  const characterAt = (text: string, index: number) => {
    const left = leftOf(item) + index * width
    return { text, left, right: left + text.length * width, item }
  }
  return Array.from(item.str.matchAll(/\S+/g), ({ 0: word, index: start }) =>
    Array.from(word.matchAll(/./gsu), ({ 0: text, index }) => characterAt(text, start + index))
  )
}

/** An item consists of letters that are drawn one after the other. Returns undefined if they aren't found. */
function lettersIn(item: TextItem, unread: ReadonlySet<Letter>) {
  const letters = [...unread]
  const text = sortedText(item.str)
  const distanceTo = ({ left }: Letter) => Math.abs(left - leftOf(item))
  const isNearStart = (letter: Letter) =>
    Math.abs(letter.bottom - bottomOf(item)) < item.height * MAX_DIFFERENCE.y &&
    distanceTo(letter) < item.height * MAX_DIFFERENCE.x
  const places = [...letters.keys()]
    .filter((index) => isNearStart(letters[index]!))
    .sort((one, other) => distanceTo(letters[one]!) - distanceTo(letters[other]!))
  return places
    .map((start) => takeLetters(letters, start, text.length))
    .find((found) => sortedText(found.map((letter) => letter.text).join("")) === text)
}

/** Returns the letters from a place on that have so many characters. */
function takeLetters(letters: readonly Letter[], start: number, count: number) {
  let end = start
  for (let missing = count; missing > 0 && letters[end]; end++) missing -= sortedText(letters[end]!.text).length
  return letters.slice(start, end)
}

/** pdf.js leaves out "<" and ">" beside letters that are read from the right. */
const sortedText = (text: string) => [...text.normalize("NFKC").replace(/[\s\p{M}<>]/gu, "")].sort().join("")

/** Splits characters at the widest gaps between them. pdf.js takes the kerning of some Arabic words for a space. */
function splitAtGaps(characters: readonly Character[], count: number) {
  const gapBefore = (index: number) => characters[index]!.left - characters[index - 1]!.right
  const gaps = Array.from(characters.keys())
    .slice(1)
    .sort((one, other) => gapBefore(other) - gapBefore(one))
    .slice(0, count)
  const usualGap = gaps.length > 0 ? gapBefore(gaps[gaps.length >> 1]!) : 0
  const places = gaps.filter((index) => gapBefore(index) > usualGap * MIN_SHARE_OF_SPACE)
  const words: Character[][] = []
  for (const [index, character] of characters.entries()) {
    if (index === 0 || places.includes(index)) words.push([])
    words.at(-1)!.push(character)
  }
  return words
}

type Run = [start: number, end: number]

/** Numbers and words of other languages are read from the left. */
function readBackwards(characters: readonly Character[]) {
  return reverse(changeRuns(characters, runsFromLeft, reverse))
}

function changeRuns(
  characters: readonly Character[],
  findRuns: (kinds: string) => Run[],
  change: (run: readonly Character[]) => Character[]
) {
  const changed = [...characters]
  for (const [start, end] of findRuns(characters.map(kindOf).join("")))
    changed.splice(start, end - start, ...change(characters.slice(start, end)))
  return changed
}

/** Mirrors characters within the place that they take, and with them the brackets. */
function reverse(characters: readonly Character[]) {
  const edges = edgesOf(characters)
  return characters
    .map(({ text, left, right, item }) => ({
      text: MIRRORED.get(text) ?? text,
      left: edges.left + edges.right - right,
      right: edges.left + edges.right - left,
      item
    }))
    .reverse()
}

/** Some programs declare brackets as they are printed, and others as they are meant. Only their place tells which one opens. */
function turnBrackets(characters: readonly Character[]) {
  const textAt = (index: number) => characters[index]?.text ?? " "
  return characters.map((character, index) => {
    const isBehindSpace = textAt(index - 1) === " "
    const isBeforeSpace = /^[\s.,:;،؛؟?!]/.test(textAt(index + 1))
    const isWrong = isBehindSpace
      ? /[)\]]/.test(character.text) && !isBeforeSpace
      : /[([]/.test(character.text) && isBeforeSpace
    return isWrong ? { ...character, text: MIRRORED.get(character.text)! } : character
  })
}

const MIRRORED = new Map(
  Array.from("()[]{}<>«»‹›≤≥⟨⟩".matchAll(/(.)(.)/g)).flatMap(([, one, other]) => [
    [one!, other!],
    [other!, one!]
  ])
)

/** Stands for a letter in either direction or a digit. All other characters stand for themselves. */
function kindOf({ text }: Character) {
  if (LETTER.test(text)) return ARABIC.test(text) ? "A" : "H"
  if (/\p{L}/u.test(text)) return "L"
  return /\p{Nd}/u.test(text) ? "0" : text[0]!
}

const runsIn = (kinds: string, pattern: RegExp, offset = 0) =>
  Array.from(kinds.matchAll(pattern), ({ 0: run, index }): Run => [offset + index, offset + index + run.length])

const runsFromRight = (kinds: string) => runsIn(kinds, /[AH](?:[^L]*[AH])?/g)

/** Beside Arabic letters, the parts of a telephone number are printed from right to left. */
function runsFromLeft(kinds: string) {
  const numbers = kinds.includes("A") ? NUMBERS_IN_ARABIC : NUMBERS
  return Array.from(kinds.matchAll(/[^AH]+/g)).flatMap(({ 0: part, index }) => {
    const words = index === 0 ? WORDS_AT_END : WORDS
    return runsIn(part, part.includes("L") ? words : numbers, index)
  })
}

const WORDS = /[L0].*[L0]|L/g
/** A formula can go on behind its sign in the next line. */
const WORDS_AT_END = /^(?:[L0].*)?[L0] ?\p{Sm}(?![^\s()[\]])|[L0].*[L0]|L/gu
const SIGN = "(?<![^\\s([])[-−+]"
const NUMBERS_IN_ARABIC = new RegExp(`(?:${SIGN})?0+(?:[.,:/٫٬]0+)*[%٪°‰]?`, "g")
const NUMBERS = new RegExp(`(?:${SIGN})?[$€£]?0+(?:[-−+.,:/]0+)*[%°‰]?`, "g")

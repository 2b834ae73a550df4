// Joins the lines of a page to paragraphs, and removes hyphenation.

import { joinCenteredRows } from "#common/document/pdf/centered-rows.ts"
import { alignTables, joinRows, type Line, stepTo } from "#common/document/pdf/table.ts"

/** A new paragraph begins where the distance between two lines exceeds the usual one by this factor. */
const WIDE_STEP = 1.3
/** A new paragraph begins at an indent of this many letter heights. */
const INDENT = 0.8
/** Matches the numbers at the axis of a plot, each of which is a line. */
const NUMBER = /^[\d.,−-]+$/
const MAX_WORD_LENGTH = 60
const CHINESE_END = /[\p{sc=Han}，。；：、？！”’）》」』]$/u
const SENTENCE_END = /[。！？：；.!?:;][”’）」』)"]*$/
/** The end of a Chinese sentence, with an optional footnote number. */
const CHINESE_STOP = /[。！？：；][”’）》」』①-⑩]*$/
const CHINESE_START = /^[\p{sc=Han}“‘（《「『]/u

export function joinLines(printed: readonly Line[]) {
  const page = printed.map((line) => textOf(line).toLowerCase()).join("\n")
  const joinTexts = (text: string, next: string) =>
    isBrokenWord(text, next) ? joinWord(text, next, page) : text + (isChinese(text, next) ? "" : " ") + next
  const lines = joinRows(joinCenteredRows(printed, joinTexts))
  const rows = alignTables(lines)
  const steps = lines.map((line, index) => stepTo(line, lines[index - 1])).filter((step) => step > 0)
  const usualStep = steps.sort((one, other) => one - other)[steps.length >> 1] ?? 0

  /**
   * Whether a line is indented by two characters from the edge of its column. It is compared with all lines: the one
   * before can be a paragraph of a single line, with the same indent.
   */
  const isIndented = ({ left, height }: Line) =>
    lines.some((other) => Math.abs(left - other.left - 2 * height) < height / 4 && Math.abs(other.height - height) < 1)

  function continuesParagraph(line: Line, previous: Line) {
    const text = textOf(previous)
    if (NUMBER.test(textOf(line)) && NUMBER.test(text)) return true
    // A single gap can follow the number of a list item.
    if ([line, previous].some((each) => rows.has(each) || each.cells.length > 2 || each.top || each.isFilled))
      return false
    if (CHINESE_STOP.test(text) && isIndented(line)) return false
    const step = stepTo(line, previous)
    const isSameSize = Math.abs(line.height - previous.height) < 1
    // At the top of the next column, a line continues an unfinished sentence.
    if (step < 0 && line.left > previous.left) return isSameSize && !SENTENCE_END.test(text)
    return step > 0 && step < usualStep * WIDE_STEP && isSameSize && line.left - previous.left < line.height * INDENT
  }

  let text = ""
  for (const [index, line] of lines.entries()) {
    const previous = lines[index - 1]
    const rest = textOf(line)
    const next = rows.get(line) ?? rest
    // A search in the whole text would take longer with each line.
    const end = text.slice(-MAX_WORD_LENGTH)
    if (!previous) text = next
    else if (isBrokenWord(end, rest)) text = text.slice(0, -end.length) + joinWord(end, rest, page)
    else if (!continuesParagraph(line, previous)) text += `\n${next}`
    else text += isChinese(end, next) ? next : ` ${next}`
  }
  return text
}

const textOf = ({ cells }: Line) => cells.map(({ text }) => text.trim()).join(" ")

const isChinese = (text: string, next: string) => CHINESE_END.test(text) && CHINESE_START.test(next)
const isBrokenWord = (text: string, next: string) => /\p{L}-$/u.test(text) && /^\p{Ll}/u.test(next)
const joinWord = (text: string, next: string, page: string) =>
  (isCompound(text, next, page) ? text : text.slice(0, -1)) + next

/**
 * Whether the hyphen at the end of `text` belongs to the word: it has another one, like state-of-the-art, or the page
 * contains the word with its hyphen.
 */
function isCompound(text: string, next: string, page: string) {
  const [start = ""] = /[\p{L}-]+-$/u.exec(text) ?? []
  const [end = ""] = /^\p{L}+/u.exec(next) ?? []
  return /\p{L}-\p{L}/u.test(start) || page.includes((start + end).toLowerCase())
}

/** The last line of a page's text that ends within a word. Footnotes and the number of the page can follow. */
const BROKEN_WORD = /[\p{L}-]*\p{L}-(?=\n|$)(?!.*\p{L}-(?:\n|$))/su
/** The rest of the word, behind up to two lines at the top of the next page. */
const REST = /^((?:.*\n){0,2}?)(\p{Ll}+[.,;:!?)]*)(?:\s|$)/u

const PAGE_NUMBER = /\n[\d\s–—-]+$/

/**
 * Moves the rest of a word that is broken at the end of a page to that page. If there is something between the two
 * parts, the text has to contain the word elsewhere.
 */
export function joinPages(pages: readonly string[]) {
  const joined = [...pages]
  const text = pages.join("\n").toLowerCase()
  for (let index = 1; index < joined.length; index++) {
    // Most pages end without a hyphen, and the search for the last one takes long.
    if (!/-(?:\n|$)/.test(joined[index - 1]!)) continue
    const [start = ""] = BROKEN_WORD.exec(joined[index - 1]!) ?? []
    const [whole = "", head = "", rest = ""] = REST.exec(joined[index]!) ?? []
    if (!start || !rest) continue
    const [letters = ""] = /^\p{Ll}+/u.exec(rest) ?? []
    const word = isCompound(start, rest, text) ? start : start.slice(0, -1)
    const isNext = head === "" && joined[index - 1]!.replace(PAGE_NUMBER, "").endsWith(start)
    if (!isNext && !text.includes((word + letters).toLowerCase())) continue
    joined[index - 1] = joined[index - 1]!.replace(BROKEN_WORD, () => word + rest)
    joined[index] = head + joined[index]!.slice(whole.length)
  }
  return joined
}

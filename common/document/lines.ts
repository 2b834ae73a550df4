// Joins the lines of a page to paragraphs, and removes hyphenation.

export interface Line {
  /** Contains a tab for each gap that is wider than the letters are tall. */
  text: string
  left: number
  bottom: number
  /** The height of the tallest letters. */
  height: number
}

/** A new paragraph begins where the distance between two lines exceeds the usual one by this factor. */
const WIDE_STEP = 1.3
/** A new paragraph begins at an indent of this many letter heights. */
const INDENT = 0.8
/** Matches the numbers at the axis of a plot, each of which is a line. */
const NUMBER = /^[\d.,−-]+$/
/** Matches the row of a table. It has at least two tabs, because a single one can follow the number of a list item. */
const ROW = /\S\t.*\S\t/
const CHINESE_END = /[\p{sc=Han}，。；：、？！”’）》」』]$/u
const SENTENCE_END = /[。！？：；.!?:;][”’）」』)"]*$/
/** The end of a Chinese sentence, with an optional footnote number. */
const CHINESE_STOP = /[。！？：；][”’）》」』①-⑩]*$/
const CHINESE_START = /^[\p{sc=Han}“‘（《「『]/u

export function joinLines(allLines: readonly Line[]) {
  const lines = allLines.filter(({ text }) => text.trim() !== "")
  const steps = lines.map((line, index) => (lines[index - 1]?.bottom ?? 0) - line.bottom).filter((step) => step > 0)
  const usualStep = steps.sort((one, other) => one - other)[steps.length >> 1] ?? 0

  /**
   * Whether a line is indented by two characters from the edge of its column. It is compared with all lines: the one
   * before can be a paragraph of a single line, with the same indent.
   */
  const isIndented = ({ left, height }: Line) =>
    lines.some((other) => Math.abs(left - other.left - 2 * height) < height / 4 && Math.abs(other.height - height) < 1)

  function continuesParagraph(line: Line, previous: Line) {
    if (NUMBER.test(line.text.trim()) && NUMBER.test(previous.text.trim())) return true
    if (ROW.test(line.text) || ROW.test(previous.text)) return false
    if (CHINESE_STOP.test(previous.text.trim()) && isIndented(line)) return false
    const step = previous.bottom - line.bottom
    const isSameSize = Math.abs(line.height - previous.height) < 1
    // At the top of the next column, a line continues an unfinished sentence.
    if (step < 0 && line.left > previous.left) return isSameSize && !SENTENCE_END.test(previous.text.trim())
    return step > 0 && step < usualStep * WIDE_STEP && isSameSize && line.left - previous.left < line.height * INDENT
  }

  const page = lines.map((line) => line.text.toLowerCase()).join("\n")
  let text = ""
  for (const [index, line] of lines.entries()) {
    const previous = lines[index - 1]
    const next = line.text.trim().replaceAll("\t", " ")
    if (!previous) text = next
    else if (/\p{L}-$/u.test(text) && /^\p{Ll}/u.test(next))
      text = isCompound(text, next, page) ? text + next : text.slice(0, -1) + next
    else if (!continuesParagraph(line, previous)) text += `\n${next}`
    else text += CHINESE_END.test(text) && CHINESE_START.test(next) ? next : ` ${next}`
  }
  return text
}

/**
 * Whether the hyphen at the end of `text` belongs to the word: it has another one, like state-of-the-art, or the page
 * contains the word with its hyphen.
 */
function isCompound(text: string, next: string, page: string) {
  const [start = ""] = /[\p{L}-]+-$/u.exec(text) ?? []
  const [end = ""] = /^\p{L}+/u.exec(next) ?? []
  return /\p{L}-\p{L}/u.test(start) || page.includes((start + end).toLowerCase())
}

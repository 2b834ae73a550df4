// Makes paragraphs of the lines on a page, so that a sentence reads as one and no word stays broken.

export interface Line {
  /** A gap that is wider than the letters are tall is a tab. */
  text: string
  left: number
  bottom: number
  /** Of its tallest letters. */
  height: number
}

/** A step down that is so much larger than the usual one begins a paragraph. */
const WIDE_STEP = 1.3
/** So does an indent of this many letter heights. */
const INDENT = 0.8
/** Of a plot's axis, each is a line of its own. */
const NUMBER = /^[\d.,−-]+$/
/** Of a table. One tab alone may follow the number of an item. */
const ROW = /\S\t.*\S\t/
const CHINESE_END = /[\p{sc=Han}，。；：、？！”’）》」』]$/u
const SENTENCE_END = /[。！？：；.!?:;][”’）」』)"]*$/
/** A footnote's mark may follow. */
const CHINESE_STOP = /[。！？：；][”’）》」』①-⑩]*$/
const CHINESE_START = /^[\p{sc=Han}“‘（《「『]/u

export function joinLines(given: readonly Line[]) {
  const lines = given.filter(({ text }) => text.trim() !== "")
  const steps = lines.map((line, index) => (lines[index - 1]?.bottom ?? 0) - line.bottom).filter((step) => step > 0)
  const usualStep = steps.sort((one, other) => one - other)[steps.length >> 1] ?? 0

  /** By two characters, from the edge of its column. After a paragraph of one line, the line before doesn't tell. */
  const isIndented = ({ left, height }: Line) =>
    lines.some((other) => Math.abs(left - other.left - 2 * height) < height / 4 && Math.abs(other.height - height) < 1)

  function continues(line: Line, before: Line) {
    if (NUMBER.test(line.text.trim()) && NUMBER.test(before.text.trim())) return true
    if (ROW.test(line.text) || ROW.test(before.text)) return false
    if (CHINESE_STOP.test(before.text.trim()) && isIndented(line)) return false
    const step = before.bottom - line.bottom
    const isSameSize = Math.abs(line.height - before.height) < 1
    // A sentence goes on at the head of the next column.
    if (step < 0 && line.left > before.left) return isSameSize && !SENTENCE_END.test(before.text.trim())
    return step > 0 && step < usualStep * WIDE_STEP && isSameSize && line.left - before.left < line.height * INDENT
  }

  const page = lines.map((line) => line.text.toLowerCase()).join("\n")
  let text = ""
  for (const [index, line] of lines.entries()) {
    const before = lines[index - 1]
    const next = line.text.trim().replaceAll("\t", " ")
    if (!before) text = next
    else if (/\p{L}-$/u.test(text) && /^\p{Ll}/u.test(next))
      text = isCompound(text, next, page) ? text + next : text.slice(0, -1) + next
    else if (!continues(line, before)) text += `\n${next}`
    else text += CHINESE_END.test(text) && CHINESE_START.test(next) ? next : ` ${next}`
  }
  return text
}

/** It keeps its hyphens: state-of-the-art, or one that stands unbroken elsewhere on the page. */
function isCompound(text: string, next: string, page: string) {
  const [start = ""] = /[\p{L}-]+-$/u.exec(text) ?? []
  const [end = ""] = /^\p{L}+/u.exec(next) ?? []
  return /\p{L}-\p{L}/u.test(start) || page.includes((start + end).toLowerCase())
}

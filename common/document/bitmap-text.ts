// Reads pages in bitmap fonts, as older TeX made them. Their characters have no names but their codes, of which pdf.js
// drops the ligatures and the minus sign, and the fonts have no size, so that it takes kerning for spaces.

import { OPS, Util } from "pdfjs-dist/legacy/build/pdf.mjs"
import type { PDFPageProxy, TextItem } from "pdfjs-dist/types/src/display/api.js"
import { type TexEncoding, texCharacter, texEncodingOf } from "#common/document/tex-encoding.ts"

type Matrix = number[]

interface Glyph {
  unicode: string
  width: number
  isSpace: boolean
  /** The name of the character in a font whose characters are drawings. */
  operatorListId?: string
}

interface Letter {
  font: string
  /** The size of the font, or undefined if it has none. */
  size: number | undefined
  /** The code in TeX's own encoding, if the character has no name. */
  code: number | undefined
  text: string
  left: number
  right: number
  bottom: number
}

/** In letter heights. Kerning is narrower than a tenth, and the spaces of a full line are wider than a fifth. */
const MIN_SPACE = 0.15
/** The width of a minus sign, in digits of the same size. */
const MINUS_WIDTH = 1.556

/** Returns undefined if the fonts of the page name their characters. */
export async function readBitmapText(page: PDFPageProxy) {
  const letters = await lettersOf(page)
  if (letters.every(({ code }) => code === undefined)) return undefined
  const fonts = new Map([...Map.groupBy(letters, ({ font }) => font)].map(([font, used]) => [font, fontOf(used)]))
  const items: TextItem[] = []
  let last: Letter | undefined
  for (const letter of letters) {
    const { height: fullHeight, encoding } = fonts.get(letter.font)!
    const text = letter.code === undefined ? letter.text : encoding ? texCharacter(letter.code, encoding) : "\ufffd"
    const item = items.at(-1)
    // The height of the font with ∑ is unknown.
    const height = Math.min(fullHeight, item?.height || fullHeight)
    const gap = last ? letter.left - last.right : 0
    const rise = last ? Math.abs(letter.bottom - last.bottom) : 0
    if (item && last && last.font === letter.font && rise < height * 0.05 && Math.abs(gap) < height) {
      item.str += (gap > height * MIN_SPACE ? " " : "") + text
      item.width = letter.right - item.transform[4]
    } else {
      const isNewLine = rise > height || (rise > height / 2 && gap < -height / 5)
      if (item && isNewLine) item.hasEOL = true
      else if (item && gap > height * MIN_SPACE) items.push(itemOf(" ", last!.right, letter.left, last!.bottom, 0))
      items.push(itemOf(text, letter.left, letter.right, letter.bottom, fullHeight))
    }
    last = letter
  }
  // Older programs that leave the size out also number the characters anew.
  return { items, isUncertain: letters.filter(({ size }) => size === undefined).length * 2 > letters.length }
}

const itemOf = (str: string, left: number, right: number, bottom: number, height: number): TextItem => ({
  str,
  dir: "ltr",
  width: right - left,
  height,
  transform: [height, 0, 0, height, left, bottom],
  fontName: "",
  hasEOL: false
})

function fontOf(letters: readonly Letter[]): { encoding: TexEncoding | undefined; height: number } {
  const widths = new Map(letters.map(({ code, text, left, right }) => [code ?? text.charCodeAt(0), right - left]))
  const size = letters[0]!.size
  const longestWord = longestWordIn(letters)
  if (size !== undefined) {
    const digit = digitWidthOf(size)
    const relative = new Map([...widths].map(([code, width]) => [code, width / digit]))
    return { encoding: texEncodingOf({ widths: relative, isRelative: true, longestWord }), height: size }
  }
  const encoding = texEncodingOf({ widths, isRelative: false, longestWord })
  const minus = encoding === "OMS" ? (widths.get(0x00) ?? widths.get(0x02)) : undefined
  const digits = [...widths].filter(([code]) => code >= 0x30 && code <= 0x39)
  const known = (digits.length > 0 ? digits : [...widths]).map(([, width]) => width)
  const average = known.reduce((sum, width) => sum + width, 0) / known.length
  return { encoding, height: heightOf(minus ? minus / MINUS_WIDTH : average) }
}

/** The height of letters in points, by the width of the digits. Small fonts of TeX are wider. */
const heightOf = (digitWidth: number) => Math.max((digitWidth - 2) / 0.3, 1)
const digitWidthOf = (height: number) => Math.max(height * 0.5, height * 0.3 + 1.88)

function longestWordIn(letters: readonly Letter[]) {
  let [longest, length] = [0, 0]
  for (const [index, letter] of letters.entries()) {
    const previous = letters[index - 1]
    const width = letter.right - letter.left
    const isNext = previous && previous.bottom === letter.bottom && Math.abs(letter.left - previous.right) < width / 4
    const isLetter = letter.code !== undefined && /[a-zÀ-ÿ]/i.test(String.fromCharCode(letter.code))
    length = isLetter ? (isNext ? length + 1 : 1) : 0
    longest = Math.max(longest, length)
  }
  return longest
}

/** Follows the operators of the page, and returns each letter with its place. */
async function lettersOf(page: PDFPageProxy) {
  const { fnArray, argsArray } = await page.getOperatorList()
  const letters: Letter[] = []
  const saved: (typeof state)[] = []
  let state = { page: [1, 0, 0, 1, 0, 0], font: "", size: 0, character: 0, word: 0, scale: 1, leading: 0, rise: 0 }
  let line: Matrix = [1, 0, 0, 1, 0, 0]
  let text = line

  function moveLine(x: number, y: number) {
    line = Util.transform(line, [1, 0, 0, 1, x, y])
    text = line
  }

  function show(glyphs: readonly (Glyph | number)[]) {
    const { font, size, scale } = state
    const fontMatrix = matrixOf(page, font)
    for (const glyph of glyphs) {
      const [a, b, c, d, x, y] = Util.transform(state.page, Util.transform(text, [1, 0, 0, 1, 0, state.rise]))
      const isGap = typeof glyph === "number"
      const width = scale * (isGap ? (-glyph * size) / 1000 : glyph.width * fontMatrix[0]! * size)
      const spacing = isGap ? 0 : scale * (state.character + (glyph.isSpace ? state.word : 0))
      text = Util.transform(text, [1, 0, 0, 1, width + spacing, 0])
      if (isGap) continue
      const code = codeOf(glyph.operatorListId)
      if (code === undefined && glyph.unicode.trim() === "") continue
      // Along the line and across it, also on a page that is rotated.
      const length = Math.hypot(a, b)
      const left = (x * a + y * b) / length
      const right = left + width * length
      const bottom = (y * a - x * b) / length
      const height = fontMatrix[0] === 1 ? undefined : Math.hypot(c, d) * size
      letters.push({ font, size: height, code, text: glyph.unicode.normalize("NFKC"), left, right, bottom })
    }
  }

  for (const [index, operator] of fnArray.entries()) {
    const values = argsArray[index]
    if (operator === OPS.save || operator === OPS.paintFormXObjectBegin) saved.push({ ...state })
    if (operator === OPS.restore || operator === OPS.paintFormXObjectEnd) state = saved.pop() ?? state
    if (operator === OPS.transform) state.page = Util.transform(state.page, values)
    if (operator === OPS.paintFormXObjectBegin && values[0]) state.page = Util.transform(state.page, values[0])
    if (operator === OPS.beginText) line = text = [1, 0, 0, 1, 0, 0]
    if (operator === OPS.setFont) [state.font, state.size] = values
    if (operator === OPS.setCharSpacing) state.character = values[0]
    if (operator === OPS.setWordSpacing) state.word = values[0]
    if (operator === OPS.setHScale) state.scale = values[0] / 100
    if (operator === OPS.setTextRise) state.rise = values[0]
    if (operator === OPS.setLeading) state.leading = values[0]
    if (operator === OPS.setLeadingMoveText) state.leading = -values[1]
    if (operator === OPS.setTextMatrix) line = text = Array.from({ ...values[0], length: 6 })
    if (operator === OPS.moveText || operator === OPS.setLeadingMoveText) moveLine(values[0], values[1])
    if (operator === OPS.nextLine) moveLine(0, -state.leading)
    if (operator === OPS.showText) show(values[0])
  }
  return letters
}

function matrixOf(page: PDFPageProxy, font: string): Matrix {
  return (page.commonObjs.has(font) && page.commonObjs.get(font).fontMatrix) || [0.001, 0, 0, 0.001, 0, 0]
}

/** TeX's programs name the characters by their codes: "a99", or "CR" in base 36. */
function codeOf(name = "") {
  if (/^a\d{1,3}$/.test(name)) return Number(name.slice(1))
  return /^[A-H][\dA-Z]$/.test(name) ? Number.parseInt(name, 36) - 360 : undefined
}

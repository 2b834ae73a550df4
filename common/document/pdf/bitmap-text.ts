// Reads pages in bitmap fonts, as older TeX made them. Their characters have no names but their codes, of which pdf.js
// drops the ligatures and the minus sign, and the fonts have no size, so that it takes kerning for spaces.

import type { PDFPageProxy, TextItem } from "pdfjs-dist/types/src/display/api.js"
import { type Letter, lettersOf } from "#common/document/pdf/letters.ts"
import { UNKNOWN_SIGN } from "#common/document/pdf/sign-names.ts"
import { restorePieces } from "#common/document/pdf/symbols.ts"
import { MINUS, type TexEncoding, texCharacter, texEncodingOf, TIMES } from "#common/document/pdf/tex-encoding.ts"
import { leftOf } from "#common/document/pdf/text-item.ts"

/** In letter heights. Kerning is narrower than a tenth, and the spaces of a full line are wider than a fifth. */
const MIN_SPACE = 0.15
/** The width of a minus sign, in digits of the same size. */
const MINUS_WIDTH = 1.556

/** Returns undefined if pdf.js knows the characters of the page. */
export async function readBitmapText(page: PDFPageProxy) {
  const letters = await lettersOf(page)
  if (letters.every(({ code, isSign }) => code === undefined && !isSign)) return undefined
  const fonts = new Map([...Map.groupBy(letters, ({ font }) => font)].map(([font, used]) => [font, fontOf(used)]))
  const items: TextItem[] = []
  let last: Letter | undefined
  for (const letter of letters) {
    const { height: fullHeight, encoding } = fonts.get(letter.font)!
    const text = textOf(letter, encoding)
    const item = items.at(-1)
    // The height of the font with ∑ is unknown.
    const height = Math.min(fullHeight, item?.height || fullHeight)
    const gap = last ? letter.left - last.right : 0
    const rise = last ? Math.abs(letter.bottom - last.bottom) : 0
    if (item && last && last.font === letter.font && rise < height * 0.05 && Math.abs(gap) < height) {
      item.str += (gap > height * MIN_SPACE ? " " : "") + text
      item.width = letter.right - leftOf(item)
    } else {
      const isNewLine = rise > height || (rise > height / 2 && gap < -height / 5)
      if (item && isNewLine) item.hasEOL = true
      else if (item && gap > height * MIN_SPACE) items.push(itemOf(" ", last!.right, letter.left, last!.bottom, 0))
      items.push(itemOf(text, letter.left, letter.right, letter.bottom, fullHeight))
    }
    last = letter
  }
  // Some programs number the characters anew, so that their codes aren't those of TeX.
  return { items, isUncertain: letters.filter(({ code }) => code !== undefined).length * 2 > letters.length }
}

function textOf({ code, text, left, right }: Letter, encoding: TexEncoding | undefined) {
  if (code === undefined) return restorePieces(text)
  const character = encoding ? texCharacter(code, encoding) : UNKNOWN_SIGN
  // oxlint-disable-next-line no-control-regex -- They are codes that the encoding doesn't have.
  return /[\x00-\x1f\x7f-\x9f]/.test(character) && right > left ? UNKNOWN_SIGN : character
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
  const minus = encoding === "OMS" ? (widths.get(MINUS) ?? widths.get(TIMES)) : undefined
  const digits = [...widths].filter(([code]) => code >= 0x30 && code <= 0x39)
  const known = (digits.length > 0 ? digits : [...widths]).map(([, width]) => width)
  const average = known.reduce((sum, width) => sum + width, 0) / known.length
  return { encoding, height: heightOf(minus ? minus / MINUS_WIDTH : average) }
}

/**
 * Both estimate, in points: the height of letters by the width of their digits, and that width by the height. Small fonts of
 * TeX are wider.
 */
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

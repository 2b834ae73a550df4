// Restores the signs of formulas, and other characters that a PDF doesn't name. For these, pdf.js returns the code in TeX's
// font, so that "x ⩽ 3" becomes "x 6 3", and a minus sign is lost.

import type { PDFPageProxy, TextContent, TextItem, TextStyle } from "pdfjs-dist/types/src/display/api.js"
import { operatorsOf } from "#common/document/pdf/operators.ts"
import { hasCharacter, type TexEncoding, texCharacter } from "#common/document/pdf/tex-encoding.ts"
import { fromSymbolFont } from "#common/document/symbol-font.ts"

interface SymbolFont {
  encoding?: TexEncoding
  /** The family of a font whose codes a PDF writes from U+F020 on, if it isn't Symbol. */
  family?: string
  /** Whether the font has more signs than its encoding, so that only control characters are certainly codes. */
  isExtended?: boolean
  /** The digits of a font that names them "one.os" or similar, by their codes. pdf.js doesn't know these names. */
  digits?: ReadonlyMap<string, string>
}

const SYMBOL_FONTS: readonly [name: RegExp, font: SymbolFont][] = [
  [/CMMIB?\d|MathItalic/, { encoding: "OML" }],
  [/CMB?SY\d|MathSymbols?\d|-Symbol-\d/, { encoding: "OMS" }],
  [/CMEX\d|MathExtension|-Extension-\d/, { encoding: "OMX" }],
  [/MSAM\d/, { encoding: "MSA" }],
  [/MSBM\d/, { encoding: "MSB" }],
  [/tx[bt]?mi/, { encoding: "OML", isExtended: true }],
  [/tx[bt]?sys?$/, { encoding: "OMS", isExtended: true }],
  [/Wingdings-?2/, { family: "Wingdings 2" }],
  [/Wingdings-?3/, { family: "Wingdings 3" }],
  [/Wingdings/, { family: "Wingdings" }],
  [/Webdings/, { family: "Webdings" }],
  [/MT-?Extra/, { family: "MT Extra" }],
  // Their codes have no other meaning.
  [/Awesome|Icon/i, { family: "Icons" }]
]

/** Without the signs that PDFs write for similar ones, such as "*" for "∗". */
// oxlint-disable-next-line no-control-regex -- The codes of Greek letters and the minus sign are among them.
const CODES = /[\x00-\x1f!-),.0-[\]-z\x7f-\xff]/g

/** The signs of Symbol and similar fonts, as Word embeds them. */
const SYMBOLS = /[\uf020-\uf0ff]/g

/** Word's italic, bold and sans serif letters in formulas, which no search for "R" finds. Others, such as 𝔼, mean something else. */
const FORMULA_LETTERS = /[ℎ\u{1d400}-\u{1d49b}\u{1d5a0}-\u{1d7ff}]/gu

/** By the names that pdf.js gives to fonts. Undefined stands for a font that isn't for formulas. */
export type SymbolFonts = Map<string, SymbolFont | undefined>

/** Some versions of Ghostscript swap the bytes of ligatures, so that "fi" becomes 昀椀. */
const SWAPPED_LIGATURE = /[吀昀栀椀樀欀氀琀]{2,3}/g

/** What can be restored outside of TeX's fonts. Most texts have none of it, and a single search is faster than five. */
const RESTORABLE = /[\x80-\x9f\uf020-\uf8fe\ud835ℎ吀昀栀椀樀欀氀琀]/

/** In letter heights. */
const MAX_DIGIT_WIDTH = 0.7

/** Adobe's codes for the pieces of large brackets, and for some signs without serifs. */
const PIECES = "⏐⎯®©™⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪⎮⎞⎟⎠⎤⎥⎦⎫⎬⎭"

export async function restoreSymbols(
  page: PDFPageProxy,
  items: readonly TextItem[],
  styles: TextContent["styles"],
  fonts: SymbolFonts
) {
  const isUnknown = items.some((item) => !fonts.has(item.fontName) && isSuspicious(item, styles[item.fontName]))
  // Only the operators load the names of the fonts, which takes as long as the text.
  if (isUnknown) await operatorsOf(page)
  for (const { fontName } of isUnknown ? items : [])
    if (!fonts.has(fontName)) fonts.set(fontName, symbolFontOf(page, fontName, items))
  // pdf.js can join them with a word in another font.
  const otherDigits = [...fonts.values()].find((font) => font?.digits)?.digits
  return items.map((item) => {
    const font = fonts.get(item.fontName)
    const { encoding, digits = otherDigits } = font ?? {}
    if (!encoding && !RESTORABLE.test(item.str)) return item
    const decoded = encoding
      ? item.str.replace(CODES, (character) => restoreCharacter(character, encoding, font?.isExtended))
      : item.str
    const str = decoded
      .replace(SYMBOLS, (character) => fromSymbolFont(character.charCodeAt(0), font?.family))
      .replace(/[\x80-\x9f]/g, (character) => digits?.get(character) ?? character)
      .replace(FORMULA_LETTERS, (letter) => letter.normalize("NFKC"))
      // Digits in old style and small capitals.
      .replace(/[\uf721-\uf7ff]/g, (character) => String.fromCharCode(character.charCodeAt(0) - 0xf700))
      .replace(/[\uf8e6-\uf8fe]/g, (character) => PIECES[character.charCodeAt(0) - 0xf8e6]!)
      .replace(SWAPPED_LIGATURE, (ligature) => Buffer.from(ligature, "utf16le").swap16().toString("utf16le"))
    return str === item.str ? item : { ...item, str }
  })
}

/** Whether an item can be in a font for formulas and contain codes. */
function isSuspicious({ str, width, height }: TextItem, style: TextStyle | undefined) {
  // Fonts of large signs hang below the line, and bitmap fonts have no ascent.
  const isSymbolFont = style !== undefined && !(style.ascent >= 0.1)
  const isMisfit = /^[\d!.]$/.test(str) && (width === 0 || width > height * MAX_DIGIT_WIDTH)
  // oxlint-disable-next-line no-control-regex -- They are what it looks for.
  return isSymbolFont || isMisfit || /[\x00-\x1f\x7f-\x9f\uf020-\uf0ff]/.test(str)
}

function restoreCharacter(character: string, encoding: TexEncoding, isExtended = false) {
  const isCode = isExtended ? character < " " : !hasCharacter(character, encoding)
  return isCode ? texCharacter(character.charCodeAt(0), encoding) : character
}

function symbolFontOf(page: PDFPageProxy, font: string, items: readonly TextItem[]): SymbolFont | undefined {
  const { name = "", isType3Font = false, differences } = page.commonObjs.has(font) ? page.commonObjs.get(font) : {}
  // TeX takes the signs beside text, such as € and ×, from a bitmap font if it has no other.
  if (isType3Font && !items.some(({ fontName, str }) => fontName === font && /[a-z]/i.test(str)))
    return { encoding: "TS1" }
  const known = SYMBOL_FONTS.find(([pattern]) => pattern.test(name))?.[1]
  const digits = known ? undefined : digitsOf(differences)
  return digits?.size ? { digits } : known
}

const DIGIT_NAMES = ["zero", "one", "two", "three", "four", "five", "six", "seven", "eight", "nine"]

function digitsOf(names: ReadonlyMap<number, string> = new Map()) {
  const digits = new Map<string, string>()
  for (const [code, name] of names) {
    const digit = name.includes(".") ? DIGIT_NAMES.indexOf(name.split(".")[0]!) : -1
    if (digit >= 0) digits.set(String.fromCharCode(code), String(digit))
  }
  return digits
}

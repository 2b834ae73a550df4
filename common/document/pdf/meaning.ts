// Detects pages of a PDF whose fonts have codes without a meaning. Their text has to be recognised from the picture, like
// that of a scan.

import type { PDFPageProxy, TextItem } from "pdfjs-dist/types/src/display/api.js"
import { lettersOf } from "#common/document/pdf/letters.ts"
import { fontOf } from "#common/document/pdf/operators.ts"

/** Characters that no text contains. Some fonts of formulas have a few. */
// oxlint-disable-next-line no-control-regex -- They are what it looks for.
const CONTROL_CHARACTERS = /[\x00-\x08\x0b-\x1f\x7f-\x9f\ufffd]/g
const MAX_CONTROL_CHARACTERS = 0.05
/** Letters without a meaning are mostly capitals or stand alone. A table of numbers has few letters. */
const READABLE = /\p{Ll}{2,}|\p{Lo}+|\p{N}+/gu
const MIN_READABLE = 0.2
/** Unknown letters within words. */
const MISSING_LETTERS = /(?<=\p{L})[\x7f-\x9f\ufffd]+|[\x7f-\x9f\ufffd]+(?=\p{L})/gu
const MAX_MISSING_LETTERS = 0.05
/** Accented capitals within words come from the codes of another alphabet, such as "eÐnai" for "είναι". */
const ACCENTED_CAPITALS = /(?<=\p{Ll})[À-Þ](?=\p{Ll})/gu
const MAX_ACCENTED_CAPITALS = 0.02
/** Those of Chinese characters are also signs beside letters: "ºÍÈËµÄ". Other texts have "¬A", "¿Cómo" and "«oui»". */
const MISPLACED = /(?<=[\p{Ll}ªº])[À-ÖØ-Þ]|[À-ÖØ-Þ](?=[à-öø-þ])|(?<=[\p{L}¡-¿])[¢-¦ªº¶]|[¢-¦ªº¶](?=\p{L})/gu
const MAX_MISPLACED = 0.05
/** Letters of rare scripts. A page with many of these blocks is Chinese text whose font has no table of characters. */
const RARE_LETTERS = /[\u0500-\u1cff\u2c00-\u2fff\u3100-\u4dff\ua000-\uabff\ue000-\uf8ff]/g
const MAX_RARE_BLOCKS = 9
/** With so many of them, it may be text whose codes mean letters of any script. */
const MIN_RARE_BLOCKS = 4
/** A letter that touches one of another script. */
const MIXED = new RegExp(
  "Cyrl Armn Hebr Arab Deva Beng Guru Gujr Orya Taml Telu Knda Mlym Sinh Thai Laoo Tibt Mymr Geor Ethi Khmr"
    .split(" ")
    .map((script) => `\\p{sc=${script}}(?=\\p{L})(?!\\p{sc=${script}})`)
    .join("|"),
  "gu"
)
const MAX_MIXED = 0.1
/** Signs take up so much of no text, and lists of different ones have words beside them. */
const SIGNS = /[\p{Sm}\p{So}]/gu
const MAX_SIGNS = 0.6
const MIN_KINDS = 8
/** Words and numbers. Even pages of formulas and program code consist of them for more than half. */
const WORDS = /(?<!\p{L})(?:\p{L}\p{Ll}+|[A-Z]{2,})(?!\p{L})|\p{Lo}+|\p{N}+/gu
const MIN_WORDS = 0.45
const MIN_LENGTH = 20

/** The codes of a font are uncertain if they only may be those of TeX. */
export function isMeaningless(text: string, isUncertain: boolean) {
  const { length } = text.replace(/\s/g, "")
  const shareOf = (pattern: RegExp) => (text.match(pattern)?.join("").length ?? 0) / length
  if (length < MIN_LENGTH) return false
  const rareBlocks = new Set(text.match(RARE_LETTERS)?.map((letter) => letter.charCodeAt(0) >> 8))
  if (rareBlocks.size > MAX_RARE_BLOCKS) return true
  if (rareBlocks.size >= MIN_RARE_BLOCKS && shareOf(MIXED) > MAX_MIXED) return true
  if (shareOf(SIGNS) > MAX_SIGNS && new Set(text.match(SIGNS)).size >= MIN_KINDS) return true
  if (isUncertain && shareOf(WORDS) < MIN_WORDS) return true
  if (shareOf(MISSING_LETTERS) > MAX_MISSING_LETTERS) return true
  if (shareOf(ACCENTED_CAPITALS) > MAX_ACCENTED_CAPITALS) return true
  if (shareOf(MISPLACED) > MAX_MISPLACED) return true
  return shareOf(CONTROL_CHARACTERS) > MAX_CONTROL_CHARACTERS && shareOf(READABLE) < MIN_READABLE
}

/** Letters, digits and signs that are half as wide as a Chinese character, also in Chinese fonts. */
const NARROW = /[!-~À-ÖØ-öø-ÿ]/g
/**
 * The width of a Chinese character, in letter heights. A letter of a typewriter has 0.6, and those of wide fonts differ from
 * each other.
 */
const FULL_WIDTH = { from: 0.9, to: 1.1 }
const MAX_FULL_WIDTH = 0.25

/**
 * Whether many letters are as wide as Chinese characters, and so are codes of some. Fonts with codes of their own can turn
 * these into any letter.
 */
export async function hasHiddenChinese(page: PDFPageProxy, items: readonly TextItem[]) {
  const lengthOf = (text: string) => text.replace(/\s/g, "").length
  const all = items.reduce((sum, { str }) => sum + lengthOf(str), 0)
  const areMany = (texts: readonly string[]) =>
    (texts.join("").match(NARROW)?.length ?? 0) > Math.max(all * MAX_FULL_WIDTH, MIN_LENGTH)
  const wide = items.filter(({ str, width, height }) => width > lengthOf(str) * height * FULL_WIDTH.from)
  if (!areMany(wide.map(({ str }) => str))) return false
  // Text with more room between its letters is as wide.
  const byWidth = new Map<string, string[]>()
  for (const { font, text, left, right, size } of await lettersOf(page)) {
    const width = (right - left) / (size ?? Infinity)
    // The other fonts of Chinese characters declare what these are.
    if (width < FULL_WIDTH.from || width > FULL_WIDTH.to || fontOf(page, font).composite) continue
    const key = width.toFixed(2)
    byWidth.set(key, [...(byWidth.get(key) ?? []), text])
  }
  return [...byWidth.values()].some(areMany)
}

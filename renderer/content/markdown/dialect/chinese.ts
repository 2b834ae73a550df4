// Finds the ends of emphasis and bare addresses in Chinese. CommonMark looks for spaces, which Chinese doesn't write.

import { type MarkedExtension, Tokenizer } from "marked"
import { replaceFormulas } from "#renderer/content/markdown/dialect/formula.ts"

const marks = "\\u2014\\u2018\\u2019\\u201c\\u201d\\u2026\\u3001-\\u303f\\uff01-\\uff65"
const wide = `[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}${marks}]`

const isWide = new RegExp(wide, "u")
const opensWithMark = new RegExp(`^\\*+[${marks}]`, "u")
const markBeforeCloser = new RegExp(`[${marks}](?=\\*)|[!-)+-/:-@[-^\`{-~°℃±×](?=\\*+${wide})`, "gu")
/** Chinese characters belong to an address only at the start of one of its segments. */
const addressEnd = new RegExp(`[${marks}]|(?<![/=#_\\p{Script=Han}-])\\p{Script=Han}`, "u")

/** Distances within which the end of an emphasis is searched, the shorter one first. */
const REACHES = [200, 8000]
/** The lexer also looks at the delimiters and the character before an emphasis. */
const LOOKBEHIND = 4

export const chinese: MarkedExtension = {
  tokenizer: {
    emStrong(source, masked, before = "") {
      if (!/^[*_]/.test(source) || (source.startsWith("_") && /[\p{L}\d]/u.test(before))) return undefined
      const start = masked.length - source.length
      const opens = source.startsWith("*") && (isWide.test(before) || opensWithMark.test(source))
      // Masking the whole rest for each delimiter would take seconds in a long paragraph.
      for (const reach of REACHES) {
        const text = source.slice(0, reach)
        const maskBefore = masked.slice(Math.max(0, start - LOOKBEHIND), start)
        const mask = maskBefore + maskFurther(text, masked.slice(start, start + reach))
        const emphasis = Tokenizer.prototype.emStrong.call(this, text, mask, opens ? " " : before)
        if (text === source || (emphasis && emphasis.raw.length < reach / 2)) return emphasis
      }
      return undefined
    },
    // A single tilde means a range: 3~5 天.
    del: (source) => (source.startsWith("~~") ? false : undefined),
    url(source) {
      const link = Tokenizer.prototype.url.call(this, source)
      const end = link?.raw.search(addressEnd) ?? -1
      return end < 0 ? link : Tokenizer.prototype.url.call(this, source.slice(0, end))
    }
  },
  renderer: {
    // Chinese has no italics, so the styles show this emphasis by its weight.
    em({ text, tokens }) {
      return /\p{Script=Han}/u.test(text) && `<em lang="zh">${this.parser.parseInline(tokens)}</em>`
    }
  }
}

/**
 * The lexer searches closing delimiters in a masked copy of the text. Formulas and punctuation before a closer become
 * letters there.
 */
function maskFurther(text: string, masked: string) {
  const plain = replaceFormulas(text, (raw) => "\0".repeat(raw.length))
  return masked.replace(/[*_]/g, (mark, at: number) => (plain[at] === "\0" ? "a" : mark)).replace(markBeforeCloser, "a")
}

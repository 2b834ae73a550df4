// CommonMark finds the ends of emphasis and of bare addresses by blanks, which Chinese does not write.

import { type MarkedExtension, Tokenizer } from "marked"
import { replaceFormulas } from "#renderer/review/markdown/dialect/math.ts"

const marks = "\\u2014\\u2018\\u2019\\u201c\\u201d\\u2026\\u3001-\\u303f\\uff01-\\uff65"
const wide = `[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}${marks}]`

const isWide = new RegExp(wide, "u")
const opensWithMark = new RegExp(`^\\*+[${marks}]`, "u")
const markBeforeCloser = new RegExp(`[${marks}](?=\\*)|[!-)+-/:-@[-^\`{-~°℃±×](?=\\*+${wide})`, "gu")
/** Chinese characters belong to an address only where a segment of it begins with them. */
const addressEnd = new RegExp(`[${marks}]|(?<![/=#_\\p{Script=Han}-])\\p{Script=Han}`, "u")

/** How far the end of an emphasis is looked for: nearby first. */
const REACHES = [200, 8000]

export const chinese: MarkedExtension = {
  tokenizer: {
    emStrong(source, masked, before = "") {
      if (!/^[*_]/.test(source) || (source.startsWith("_") && /[\p{L}\d]/u.test(before))) return undefined
      const start = masked.length - source.length
      const opens = source.startsWith("*") && (isWide.test(before) || opensWithMark.test(source))
      // Masking the whole rest for each delimiter would take seconds in a long paragraph.
      for (const reach of REACHES) {
        const text = source.slice(0, reach)
        const mask = masked.slice(Math.max(0, start - 4), start) + maskFurther(text, masked.slice(start, start + reach))
        const emphasis = Tokenizer.prototype.emStrong.call(this, text, mask, opens ? " " : before)
        if (text === source || (emphasis && emphasis.raw.length < reach / 2)) return emphasis
      }
      return undefined
    },
    // One tilde is a range: 3~5 天.
    del: (source) => (source.startsWith("~~") ? false : undefined),
    url(source) {
      const link = Tokenizer.prototype.url.call(this, source)
      const end = link?.raw.search(addressEnd) ?? -1
      return end < 0 ? link : Tokenizer.prototype.url.call(this, source.slice(0, end))
    }
  },
  renderer: {
    // Chinese has no italic: the styles tell this emphasis by its weight.
    em({ text, tokens }) {
      return /\p{Script=Han}/u.test(text) && `<em lang="zh">${this.parser.parseInline(tokens)}</em>`
    }
  }
}

/** Closers are searched in a masked copy of the text. There, a formula and punctuation before a closer become letters. */
function maskFurther(text: string, masked: string) {
  const plain = replaceFormulas(text, (raw) => "\0".repeat(raw.length))
  return masked.replace(/[*_]/g, (mark, at: number) => (plain[at] === "\0" ? "a" : mark)).replace(markBeforeCloser, "a")
}

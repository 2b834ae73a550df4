// CommonMark finds the ends of emphasis and of bare addresses by blanks, which Chinese does not write.

import { type MarkedExtension, Tokenizer } from "marked"
import { replaceFormulas } from "./math.ts"

const marks = "\\u2014\\u2018\\u2019\\u201c\\u201d\\u2026\\u3001-\\u303f\\uff01-\\uff65"
const wide = `[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}${marks}]`

const isWide = new RegExp(wide, "u")
const opensWithMark = new RegExp(`^\\*+[${marks}]`, "u")
const markBeforeCloser = new RegExp(`[${marks}](?=\\*)|[!-)+-/:-@[-^\`{-~°℃±×](?=\\*+${wide})`, "gu")
/** Chinese characters belong to an address only where a segment of it begins with them. */
const addressEnd = new RegExp(`[${marks}]|(?<![/=#_\\p{Script=Han}-])\\p{Script=Han}`, "u")

export const chinese: MarkedExtension = {
  tokenizer: {
    // Delimiters are searched in a masked copy. There, punctuation before a closer and all of a formula become letters.
    emStrong(source, masked, before = "") {
      if (!/^[*_]/.test(source)) return undefined
      const start = masked.length - source.length
      const plain = replaceFormulas(source, (raw) => "\0".repeat(raw.length))
      const rest = masked.slice(start).replace(/[*_]/g, (mark, at: number) => (plain[at] === "\0" ? "a" : mark))
      const opens = source.startsWith("*") && (isWide.test(before) || opensWithMark.test(source))
      const mask = masked.slice(0, start) + rest.replace(markBeforeCloser, "a")
      return Tokenizer.prototype.emStrong.call(this, source, mask, opens ? " " : before)
    },
    // One tilde is a range: 3~5 天.
    del: (source) => (source.startsWith("~~") ? false : undefined),
    url(source) {
      const link = Tokenizer.prototype.url.call(this, source)
      const end = link?.raw.search(addressEnd) ?? -1
      return end < 0 ? link : Tokenizer.prototype.url.call(this, source.slice(0, end))
    }
  }
}

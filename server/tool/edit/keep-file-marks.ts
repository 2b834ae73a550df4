// Applies a change to the file's own text, where the model has quoted that with other marks or blanks.

import { TextDiff } from "effect"
import { plainForm } from "#server/tool/edit/marks.ts"

/** Signs, decimal points and percent signs belong to the number. An escaped line break ("\n") is no word. */
const wordPattern =
  /(?:(?<![\p{L}\p{N}\p{Pd}−])[\-–−－])?\d+(?:,\d{3}(?!\d))*(?:\.\d+)?[%‰％]?|\p{Script=Han}|(?!(?<=\\)[ntr])[[\p{L}\p{M}\p{N}_]--\p{Script=Han}]+|\p{S}/gv

interface Words {
  readonly words: readonly string[]
  /** What stands before the word of the same index, and after the last one. */
  readonly gaps: readonly string[]
}

const splitWords = (text: string): Words => ({ words: text.match(wordPattern) ?? [], gaps: text.split(wordPattern) })

/** Whether two texts differ in nothing but white space and punctuation marks. */
export const haveSameWords = (one: string, other: string) => areSame(splitWords(one).words, splitWords(other).words)

const areSame = (some: readonly string[], others: readonly string[]) =>
  some.length === others.length && some.every((one, at) => plainForm(one) === plainForm(others[at]!))

/**
 * Returns the new text with the file's marks wherever the model has not changed them. White space is as in the new text,
 * except for blanks that nobody types by accident, such as those before a Chinese paragraph.
 */
export function keepFileMarks(own: string, quoted: string, changed: string) {
  if (own === quoted) return changed
  const actual = splitWords(own)
  const old = splitWords(quoted)
  const changedWords = splitWords(changed)
  if (!areSame(actual.words, old.words)) return changed
  const origins = [...originsOf(old.words, changedWords.words), old.words.length]
  let text = ""
  /** The index of the old gap behind the word that was written last, or NaN if that word is new. */
  let gapBehind = 0
  for (const [index, gap] of changedWords.gaps.entries()) {
    const origin = origins[index] ?? NaN
    // The marks behind a word, or before one, are unchanged if the same stood there. No marks are so only between both.
    const unchanged = [gapBehind, origin].find(
      (oldGap) => old.gaps[oldGap] === gap && (gap !== "" || gapBehind === origin)
    )
    text += unchanged === undefined ? gap : chooseGap(actual.gaps[unchanged]!, gap)
    text += actual.words[origin] ?? changedWords.words[index] ?? ""
    gapBehind = origin + 1
  }
  return closeQuotes(text, own)
}

const chooseGap = (own: string, quoted: string) => (withoutSpace(own) === withoutSpace(quoted) ? quoted : own)
const withoutSpace = (gap: string) => gap.replace(/[ \t\r\n]+/g, "")

/** Of two marks around a new word, one may be the file's and the other a plain one of the model. */
const closeQuotes = (text: string, own: string) =>
  ['“”"', '「」"', "‘’'"].reduce((result, [open, close, plain]) => {
    const half = new RegExp(
      `${open}([^${open}${close}${plain}\\n]*)${plain}|${plain}([^${open}${close}${plain}\\n]*)${close}`,
      "g"
    )
    return result.replace(half, (found, one?: string, other = "") =>
      own.includes(found) ? found : `${open}${one ?? other}${close}`
    )
  }, text)

/** Returns for each new word the position of the same word in the old text, or undefined for an added one. */
function originsOf(old: readonly string[], now: readonly string[]) {
  let next = 0
  return TextDiff.diff(old, now, { maxEdits: 500 }).flatMap(({ _tag, items }): readonly (number | undefined)[] => {
    if (_tag === "Insert") return items.map(() => undefined)
    next += items.length
    return _tag === "Delete" ? [] : items.map((_, at) => next - items.length + at)
  })
}

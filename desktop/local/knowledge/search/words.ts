// How texts and queries become words. Each Chinese character is one, so that any part of a text can be found.

const SINGLE = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]/gu

const segmenter = new Intl.Segmenter("zh", { granularity: "word" })

export const indexable = (text: string) => text.normalize("NFKC").replace(SINGLE, " $& ")

/** A pasted page must not keep everybody else waiting. */
const MOST_PHRASES = 32

const QUOTED = /["“「『]([^"“”「」『』]+)["”」』]/g

export interface Wanted {
  /** The most telling first. */
  phrases: readonly string[]
  /** Those that the query has in quotes. Nothing is found without one of them. */
  quoted: readonly string[]
}

export function wantedIn(given: string): Wanted {
  const query = given.toWellFormed().normalize("NFKC")
  const segments = [...segmenter.segment(query)]
  const words = segments.map(({ segment, isWordLike }) => (isWordLike ? segment : " "))
  const telling = phrasesIn(words.map((word) => (isFiller(word) ? " " : word)))
  const phrases = telling.length > 0 ? telling : phrasesIn(words)
  const quotes = Array.from(query.matchAll(QUOTED), ([, text = ""]) => text.trim())
  const quoted = quotes.filter((text) => /[\p{L}\p{N}]/u.test(text)).slice(0, MOST_PHRASES)
  const byLength = phrases.sort((one, other) => other.length - one.length)
  return { phrases: [...new Set([...quoted, ...byLength])].slice(0, MOST_PHRASES), quoted }
}

/** The words, and whole Chinese expressions such as 图神经网络, which say more. */
function phrasesIn(words: readonly string[]) {
  const expressions = words.join("").match(/\p{sc=Han}+/gu) ?? []
  // The segmenter cuts words that it does not know, such as 绿地, into characters. Alone they say nothing.
  const parts = words.map((word) => (isCharacter(word) ? word : ` ${word} `)).join("")
  const known = parts.split(" ").flatMap((part) => (words.includes(part) ? part : pairsOf(part)))
  return [...new Set([...expressions, ...known.filter((word) => word !== "" && !isCharacter(word))])]
}

/** Most Chinese words have two characters. */
const pairsOf = (text: string) =>
  [...text].map((character, index, characters) => character + (characters[index + 1] ?? ""))

const isCharacter = (word: string) => /^\p{sc=Han}$/u.test(word)

/** The rest only ranks what has one of the quoted phrases. */
export const matchOf = ({ phrases, quoted }: Wanted) =>
  quoted.length > 0 ? `(${anyOf(quoted)}) AND (${anyOf(phrases)})` : anyOf(phrases)

/** In quotes nothing is an operator, and empty ones match nothing. */
const anyOf = (phrases: readonly string[]) =>
  phrases.map((phrase) => `"${indexable(phrase).replaceAll('"', " ")}"`).join(" OR ") || '""'

const isFiller = (word: string) => FILLERS.has(word.toLowerCase())

/** Nearly every text has these, so that looking for them only costs time. */
const FILLERS = new Set(
  "的 了 是 在 和 与 及 或 对 中 为 有 什么 如何 哪些 怎么 怎样 吗 呢 a an and are as at by for from how in is it of on or that the this to was what which with".split(
    " "
  )
)

// Splits the query of a search in the knowledge bases into the phrases that a result may contain.

import { joinScripts } from "#common/search/scripts.ts"

/** A query can be a pasted page. More phrases would block the process too long. */
const MAX_PHRASES = 32

const QUOTED = /["“「『]([^"“”「」『』]+)["”」』]/g

export interface SearchQuery {
  /** Quoted phrases first, then the longest ones. */
  phrases: readonly string[]
  /** The phrases that are in quotes in the query. A result has to contain one of them. */
  quoted: readonly string[]
}

/** Created when needed: loading its dictionary would delay the start of a page. */
let segmenter: Intl.Segmenter | undefined

export function parseQuery(text: string): SearchQuery {
  const query = joinScripts(text).toWellFormed().normalize("NFKC")
  segmenter ??= new Intl.Segmenter("zh", { granularity: "word" })
  const segments = [...segmenter.segment(query)]
  const words = segments.map(({ segment, isWordLike }) => (isWordLike ? segment : " "))
  const distinctive = phrasesIn(words.map((word) => (isFiller(word) ? " " : word)))
  const phrases = distinctive.length > 0 ? distinctive : phrasesIn(words)
  const quotes = Array.from(query.matchAll(QUOTED), ([, text = ""]) => text.trim())
  const quoted = quotes.filter((text) => /[\p{L}\p{N}]/u.test(text)).slice(0, MAX_PHRASES)
  // The segmenter splits 10⁻⁵ into two numbers.
  const powers = query.match(/\d+[−-]\d+/g) ?? []
  const byLength = [...powers, ...phrases].sort((one, other) => other.length - one.length)
  return { phrases: [...new Set([...quoted, ...byLength])].slice(0, MAX_PHRASES), quoted }
}

/** Returns the words, and also whole Chinese expressions such as 图神经网络, which are more specific. */
function phrasesIn(words: readonly string[]) {
  const expressions = words.join("").match(/\p{sc=Han}+/gu) ?? []
  // The segmenter splits unknown words, such as 绿地, into single characters, which would match too much.
  const parts = words.map((word) => (isCharacter(word) ? word : ` ${word} `)).join("")
  const known = parts.split(" ").flatMap((part) => (words.includes(part) ? part : pairsOf(part)))
  return [...new Set([...expressions, ...known.filter((word) => word !== "" && !isCharacter(word))])]
}

/** Returns all pairs of neighbouring characters, because most Chinese words have two. */
const pairsOf = (text: string) =>
  [...text].map((character, index, characters) => character + (characters[index + 1] ?? ""))

const isCharacter = (word: string) => /^\p{sc=Han}$/u.test(word)

const isFiller = (word: string) => FILLERS.has(word.toLowerCase())

/** Words that appear in nearly every text. */
const FILLERS = new Set(
  "的 了 是 在 和 与 及 或 对 中 为 有 什么 如何 哪些 怎么 怎样 吗 呢 a an and are as at by for from how in is it of on or that the this to was what which with".split(
    " "
  )
)

// Splits a text into passages without dropping anything: joined, they are the whole text.

export interface Passage {
  /** Counted from 1. Null for formats without pages. */
  page: number | null
  /** The offset in the whole text, in UTF-16 code units. */
  start: number
  text: string
}

const PASSAGE_LENGTH = 800
const PAGE_BREAK = "\n\n"
/** Preferred places for a split, the best ones first: line ends, ends of sentences, and other punctuation or blanks. */
const BOUNDARIES = [/\n+/g, /[。！？；!?;][”’）)"]*|\.\s+/g, /[\s，、,]+/g]

const segmenter = new Intl.Segmenter("zh", { granularity: "word" })

export function passagesOf(pages: readonly string[], isNumbered: boolean) {
  const passages: Passage[] = []
  let start = 0
  for (const [index, page] of pages.entries()) {
    const whole = index < pages.length - 1 ? page + PAGE_BREAK : page
    for (const text of piecesOf(whole)) {
      passages.push({ page: isNumbered ? index + 1 : null, start, text })
      start += text.length
    }
  }
  return passages
}

/** Splits into pieces of similar length, to avoid a short last one. */
function* piecesOf(text: string) {
  let rest = text
  for (let count = Math.round(text.length / PASSAGE_LENGTH); count > 1; count--) {
    const end = cutNear(rest, rest.length / count)
    yield rest.slice(0, end)
    rest = rest.slice(end)
  }
  yield rest
}

function cutNear(text: string, targetLength: number) {
  const from = Math.floor(targetLength * 0.75)
  const part = text.slice(from, Math.ceil(targetLength * 1.25))
  const middle = Math.floor(targetLength) - from
  for (const boundary of BOUNDARIES) {
    const ends = [...part.matchAll(boundary)].map(({ index, 0: found }) => index + found.length)
    const nearest = ends.sort((one, other) => Math.abs(one - middle) - Math.abs(other - middle))[0]
    if (nearest !== undefined) return from + nearest
  }
  // Never splits a word, because the search would not find it.
  return from + (segmenter.segment(part).containing(middle)?.index || middle)
}

let segmenter: Intl.Segmenter | undefined

/** Splits a text into characters as a reader counts them. An emoji, for example, has several UTF-16 units. */
export function splitCharacters(text: string) {
  segmenter ??= new Intl.Segmenter()
  return Array.from(segmenter.segment(text), (part) => part.segment)
}

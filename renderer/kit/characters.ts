let segmenter: Intl.Segmenter | undefined

/** As a reader counts them: a rare Chinese character or an emoji is several UTF-16 units, and must not be cut. */
export function characters(text: string) {
  segmenter ??= new Intl.Segmenter()
  return Array.from(segmenter.segment(text), (part) => part.segment)
}

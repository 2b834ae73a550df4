// Marks the phrases of a search in the text over the picture of a PDF page.

import { findPhrases } from "#common/search/highlight.ts"

export function markPhrases(layer: HTMLElement, phrases: readonly string[]) {
  const pieces: { node: Text; offset: number }[] = []
  let text = ""
  let height = 0
  const walker = document.createTreeWalker(layer)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    // PDF.js ends each line with it. A phrase may continue on the next line.
    if (node instanceof HTMLBRElement) text += "\n"
    if (!(node instanceof Text)) continue
    // A raised or lowered character is not part of the word before it.
    const previousHeight = height
    height = Number.parseFloat(node.parentElement?.style.getPropertyValue("--font-height") ?? "") || height
    if (height < previousHeight) text += "^"
    pieces.push({ node, offset: text.length })
    text += node.data
  }

  // The word at the end of the page can continue on the next one. What follows here is a footnote or a page number.
  const broken = Array.from(text.matchAll(/(\p{L}{2,})-(?=\n(?:\P{Ll}|$))/gu), ([, start]) => start!.toLowerCase())
  const starts = broken.filter((start) => phrases.some((phrase) => phrase.toLowerCase().startsWith(start)))
  const places = findPhrases(text, [...phrases, ...starts])
  let next = 0
  for (const { node, offset } of pieces) {
    const parts: (string | Element)[] = []
    let rest = offset
    while (places[next] && places[next]!.start < offset + node.length) {
      const { start, end } = places[next]!
      const mark = document.createElement("mark")
      mark.textContent = text.slice(Math.max(start, offset), Math.min(end, offset + node.length))
      parts.push(text.slice(rest, start), mark)
      rest = end
      // The rest of the phrase is in the next piece.
      if (end > offset + node.length) break
      next++
    }
    // A range for each mark would be slower by seconds: the browser updates all ranges at each change.
    if (parts.length > 0) node.replaceWith(...parts, text.slice(rest, offset + node.length))
  }
}

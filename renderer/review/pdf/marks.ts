// Marks the phrases of a search in the text over the picture of a PDF page.

import { findPhrases } from "#common/search/highlight.ts"

export function markPhrases(layer: HTMLElement, phrases: readonly string[]) {
  const pieces: { node: Text; offset: number }[] = []
  let text = ""
  const walker = document.createTreeWalker(layer)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    // PDF.js ends each line with it. A phrase may continue on the next line.
    if (node instanceof HTMLBRElement) text += "\n"
    if (!(node instanceof Text)) continue
    pieces.push({ node, offset: text.length })
    text += node.data
  }
  // The last one first, because a mark splits its text node, and the first part keeps its offset.
  for (const { start, end } of findPhrases(text, phrases).toReversed()) {
    for (const { node, offset } of pieces) {
      if (offset >= end || offset + node.length <= start) continue
      const range = new Range()
      range.setStart(node, Math.max(0, start - offset))
      range.setEnd(node, Math.min(node.length, end - offset))
      range.surroundContents(document.createElement("mark"))
    }
  }
}

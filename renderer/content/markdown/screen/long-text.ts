const PIECE_LENGTH = 2000
/** Ends after a space or a comma if possible, so that no word or number is broken. */
const piecePattern = new RegExp(`[^]{1,${PIECE_LENGTH}}(?:$|(?<=[\\s，。；、,;]))|[^]{1,${PIECE_LENGTH}}`, "gu")

/**
 * Inserts a `wbr` into long text now and then. The browser shapes the text between two of them in one go, which takes
 * quadratic time in a font of many files: 360,000 characters without a line break blocked the window for minutes.
 */
export const divideLongText = (text: string): (string | HTMLElement)[] =>
  cutLongText(text).flatMap((text, index) => (index > 0 ? [document.createElement("wbr"), text] : text))

/** All but the last two pieces stay the same while the text grows. */
export const cutLongText = (text: string): readonly string[] =>
  (text.length > PIECE_LENGTH && text.match(piecePattern)) || [text]

export function divideLongTexts(content: DocumentFragment) {
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_TEXT)
  const longNodes: Text[] = []
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
    if (node.length > PIECE_LENGTH && !node.parentElement?.closest("svg")) longNodes.push(node)
  }
  for (const node of longNodes) node.replaceWith(...divideLongText(node.data))
}

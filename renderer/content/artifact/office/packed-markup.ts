// Carries the markup of formulas through the library for Word documents, which knows only text.

const [START, END] = ["\u{f0010}", "\u{f0011}"]

export const packMarkup = (markup: string) => START + markup + END

/** `body` must belong to a document without a window, because any text of the file can look like packed markup. */
export function unpackMarkup(body: Element) {
  const walker = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) if (walker.currentNode.nodeValue?.startsWith(START)) texts.push(walker.currentNode as Text)
  for (const text of texts) {
    const element = body.ownerDocument.createElement("span")
    element.innerHTML = text.data.slice(START.length, -END.length)
    text.replaceWith(element)
  }
}

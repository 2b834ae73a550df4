// Prepares selected answers for the clipboard. The functions must run before the browser copies the selection.

/**
 * Replaces the selected formulas with their TeX source while the browser copies them, because their elements are in
 * another order than they appear, so fractions would be pasted upside down. Citations become plain numbers, and each
 * answer gets the list of its selected sources.
 */
export function copyAsText() {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return
  const range = selection.getRangeAt(0)
  const references = new Map<Element, Set<string>>()
  for (const host of document.querySelectorAll<HTMLElement>('[data-formula], [data-slot="markdown-citation"]')) {
    const text = host.dataset["reference"] ? `[${host.textContent}]` : sourceOfFormula(host)
    if (!text || !selection.containsNode(host, true)) continue
    if (host.contains(range.startContainer)) range.setStartBefore(host)
    if (host.contains(range.endContainer)) range.setEndAfter(host)
    const drawn = [...host.childNodes]
    host.replaceChildren(text)
    // Runs before the next paint.
    requestAnimationFrame(() => host.replaceChildren(...drawn))
    const { reference } = host.dataset
    const answer = host.closest('[data-component="markdown"]')
    if (answer && reference) references.set(answer, (references.get(answer) ?? new Set()).add(reference))
  }
  for (const [answer, lines] of references) insertList(answer, range, [...lines])
}

function sourceOfFormula(host: HTMLElement) {
  const source = host.querySelector("annotation")?.textContent
  const mark = host.querySelector(".katex-display") ? "$$" : "$"
  return source && mark + source + mark
}

/** Inserts the lines at the end of what is selected of an answer, until the next paint. */
function insertList(answer: Element, range: Range, lines: readonly string[]) {
  const list = document.createElement("div")
  list.append(document.createElement("br"))
  for (const line of lines) list.appendChild(document.createElement("div")).textContent = line
  const { endContainer, endOffset } = range
  if (!answer.contains(endContainer)) {
    answer.append(list)
    return void requestAnimationFrame(() => list.remove())
  }
  const end = range.cloneRange()
  end.collapse(false)
  end.insertNode(list)
  range.setEnd(list.lastChild!, 1)
  requestAnimationFrame(() => {
    const rest = list.nextSibling
    list.remove()
    // The insertion has split the text in which the selection ends.
    if (endContainer instanceof Text && rest instanceof Text) {
      endContainer.appendData(rest.data)
      rest.remove()
    }
    range.setEnd(endContainer, endOffset)
  })
}

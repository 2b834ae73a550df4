// Copies shown text for other programs: with headings, lists and tables, but without the colors and fonts of the theme.
// Formulas become their TeX source, as few programs accept their elements, and citations become plain numbers.

import { escapeHtml } from "#common/text/html.ts"

const INLINE = 'a[href^="http" i], a[href^="mailto:" i], b, code, del, em, i, kbd, s, strong, sub, sup, u'
const BLOCKS = "blockquote, dd, dl, dt, h1, h2, h3, h4, h5, h6, li, ol, p, pre, table, tbody, tfoot, thead, tr, ul"
/** Copied even if they are empty. */
const MARKS = "br, hr, img, td, th"
const ATTRIBUTES = ["align", "alt", "colspan", "href", "rowspan", "src", "start"]
/** A noncharacter, which no text contains. */
const PLAIN_TEXT_MARK = "\u{10ffff}"
/** A part of one of these is copied with the element around it: a row needs its table. */
const ENCLOSING = `${INLINE}, a, span, dl, ol, pre, pre *, table, tbody, tfoot, thead, tr, ul`

export interface CopiedTable {
  table: HTMLTableElement
  text: string
}

/** Returns the selected content, or undefined if the page contains all of it. */
type TextSource = (selected: StaticRange) => string | CopiedTable | undefined

/** Views that draw only the rows near the visible ones. */
const textSources = new WeakMap<Element, TextSource>()

/** Copied code and long tables, with their plain text. The browser would need up to minutes to lay them out. */
const plainTexts = new WeakMap<Element, string>()

/** Copies the selected text of the element from `source` instead of the page. */
export const provideText = (element: Element, source: TextSource) => void textSources.set(element, source)

const isText = (node: Node): node is Text => node.nodeType === Node.TEXT_NODE
const isElement = (node: Node): node is Element => node.nodeType === Node.ELEMENT_NODE
const isImage = (element: Element): element is HTMLImageElement => element.localName === "img"
const isCheckBox = (node: Node) => isElement(node) && node.matches(".task-done, .task-open")

/** Takes effect wherever text of the page is copied, or dragged into another program. */
export function copyWithoutTheme(page: Document) {
  page.addEventListener("copy", (event) => {
    // Text fields contain only plain text, and editors copy their text themselves.
    const target = event.composedPath()[0] as Node
    if (event.defaultPrevented || (isElement(target) && target.matches("input, textarea"))) return
    if (writeSelection(page, event.clipboardData)) event.preventDefault()
  })
  page.addEventListener("dragstart", (event) => {
    // If the target is an element, that is dragged and not the selection.
    const target = event.composedPath()[0] as Node
    if (isText(target) && !target.parentElement?.isContentEditable) writeSelection(page, event.dataTransfer)
  })
}

/** Returns the markup of a whole answer, with what is folded in it. */
export const answerMarkup = (answer: Element) => markupOf(copyContent(answer))

/** Returns false if nothing is selected that can be copied. */
function writeSelection(page: Document, transfer: DataTransfer | null) {
  const shadowRoots = [...page.querySelectorAll("*")].flatMap(({ shadowRoot }) => shadowRoot ?? [])
  const [selected] = page.getSelection()?.getComposedRanges({ shadowRoots }) ?? []
  if (!selected || selected.collapsed || !transfer) return false
  const startRoot = selected.startContainer.getRootNode()
  const scope = startRoot === selected.endContainer.getRootNode() ? startRoot : page
  let root = rangeIn(scope, selected).commonAncestorContainer
  while (root.parentNode && (!isElement(root) || root.matches(ENCLOSING))) root = root.parentNode
  const copy = copyContent(root, selected)
  if (!hasContent([copy])) return false
  transfer.setData("text/plain", textOf(copy, page))
  transfer.setData("text/html", markupOf(copy))
  return true
}

/** A range can't cross the border of a shadow root. So each root has its own, and the page's contains the hosts. */
export function rangeIn(scope: Node, { startContainer, startOffset, endContainer, endOffset }: StaticRange) {
  const range = new Range()
  range.selectNodeContents(scope)
  const startRoot = startContainer.getRootNode()
  const endRoot = endContainer.getRootNode()
  if (startRoot === scope) range.setStart(startContainer, startOffset)
  else if (startRoot instanceof ShadowRoot && scope.contains(startRoot.host)) range.setStartBefore(startRoot.host)
  if (endRoot === scope) range.setEnd(endContainer, endOffset)
  else if (endRoot instanceof ShadowRoot && scope.contains(endRoot.host)) range.setEndAfter(endRoot.host)
  return range
}

/** Returns the text as it is shown, without what is hidden. For that, the copy has to be in the page for a moment. */
function textOf(copy: HTMLElement, page: Document) {
  const known = [...copy.querySelectorAll("pre, table")]
    .filter((element) => plainTexts.has(element))
    .map((element) => ({ element, content: [...element.childNodes] }))
  for (const { element } of known) element.textContent = PLAIN_TEXT_MARK
  copy.style.cssText = "position: fixed; opacity: 0"
  page.body.append(copy)
  const text = copy.innerText
  copy.remove()
  for (const { element, content } of known) element.replaceChildren(...content)
  const texts = known.map(({ element }) => plainTexts.get(element) ?? "")
  // Browsers copy plain text without non-breaking spaces.
  return text.replaceAll("\u00a0", " ").replaceAll(PLAIN_TEXT_MARK, () => texts.shift() ?? "")
}

/** Writes the spans out, as many programs ignore their style. */
function markupOf(copy: HTMLElement) {
  for (const span of copy.querySelectorAll("span")) {
    const markup = escapeHtml(span.dataset["mark"] ?? span.textContent)
    const spaced = markup.replaceAll("\t", "    ").replace(/(?<=\n) | (?= )/g, "&nbsp;")
    span.outerHTML = span.closest("pre") ? markup : spaced.replaceAll("\n", "<br>")
  }
  return copy.innerHTML
}

/** Without a range, everything is copied. Each answer is followed by the sources that its copied part cites. */
function copyContent(root: Node, selected?: StaticRange) {
  const references = new Set<string>()

  function copyChildren(parent: Node, range: Range | undefined): Node[] {
    return [...parent.childNodes].flatMap((child) => {
      // The selection of a whole item begins behind its check box.
      const isSelected = !range || range.intersectsNode(child) || (isCheckBox(child) && parent !== root)
      if (!isSelected) return []
      if (isText(child)) return copyText(child, range)
      return isElement(child) && !child.matches(".sr-only") ? copyElement(child, range) : []
    })
  }

  function copyElement(element: Element, range: Range | undefined): Node[] {
    const { display, position, userSelect } = getComputedStyle(element)
    if (display === "none" || (range && display !== "contents" && !element.checkVisibility())) return []
    const provided = selected && textSources.get(element)?.(selected)
    if (typeof provided === "object") return [copyOfTable(provided)]
    if (provided !== undefined) return provided ? [copyOfCode([provided])] : []
    // A selection often ends at the start of the next block, or begins at the end of the previous one.
    const isPart = range && (element.contains(range.startContainer) || element.contains(range.endContainer))
    const formula = element.matches("[data-formula]") && formulaSource(element)
    const reference = element.getAttribute("data-reference")
    if (isPart && (formula || reference) && !hasContent(copyChildren(element, range))) return []
    if (formula) return [new Text(formula)]
    if (reference) {
      references.add(reference)
      return [new Text(`[${element.textContent}]`)]
    }
    // A copy would request an image that was not allowed to load.
    if (isImage(element) && element.naturalWidth === 0) return element.alt ? [new Text(element.alt)] : []
    if (isCheckBox(element)) return [createCheckBox(element.matches(".task-done"))]

    const content = copyChildren(
      element.shadowRoot ?? element,
      element.shadowRoot && selected ? rangeIn(element.shadowRoot, selected) : range
    )
    if (element.matches('[data-component="markdown"]')) content.push(...takeReferences())
    if (element.matches(MARKS) && userSelect !== "none") return [copyOf(element, content)]
    if (content.length === 0) return []
    if (element.matches(BLOCKS)) return isPart && !hasContent(content) ? [] : [copyOf(element, content)]
    const copies = element.matches(INLINE) ? [copyOf(element, content)] : content
    // The words of a PDF are placed one by one.
    const isInBlock = /^(inline|contents)/.test(display) || position === "absolute"
    return isInBlock || !copies.some(isInline) ? copies : [createElement("div", copies)]
  }

  function takeReferences() {
    const lines = [...references].flatMap((line) => [document.createElement("br"), new Text(line)])
    references.clear()
    return lines.length > 0 ? [createElement("p", lines.slice(1))] : []
  }

  const content = copyChildren(root, selected && rangeIn(root.getRootNode(), selected))
  return createElement("div", [...content, ...takeReferences()])
}

const hasContent = (nodes: readonly Node[]) =>
  nodes.some((node) => node.textContent?.trim() || (isElement(node) && (isImage(node) || node.querySelector("img"))))

/** Whether a copied node would share its line with what follows. */
const isInline = (node: Node) =>
  isElement(node) ? !node.matches(`${BLOCKS}, div, hr, td, th`) : node.textContent?.trim() !== ""

function copyText(node: Text, range: Range | undefined) {
  if (!node.parentElement || (range && node.parentElement.matches("details:not([open])"))) return []
  const { userSelect, whiteSpace } = getComputedStyle(node.parentElement)
  const isFirst = node === range?.startContainer
  const isLast = node === range?.endContainer
  let text = node.data.slice(isFirst ? range.startOffset : 0, isLast ? range.endOffset : undefined)
  if (!text || userSelect === "none") return []
  if (!/^(normal|nowrap)$/.test(whiteSpace)) return [createSpan(text)]
  // An ordinary space at the start or end would get lost.
  if (isFirst) text = text.replace(/^ /, "\u00a0")
  if (isLast) text = text.replace(/ $/, "\u00a0")
  return [new Text(text)]
}

function formulaSource(host: Element) {
  const source = host.querySelector("annotation")?.textContent
  const mark = host.querySelector(".katex-display") ? "$$" : "$"
  return source && mark + source + mark
}

function copyOf(element: Element, content: readonly Node[]) {
  if (element.matches("pre")) return copyOfCode(content)
  // Chinese has no italics.
  const copy = createElement(element.matches("em[lang]") ? "strong" : element.localName, content)
  for (const name of ATTRIBUTES) if (element.hasAttribute(name)) copy.setAttribute(name, element.getAttribute(name)!)
  if (isImage(element)) copy.setAttribute("width", String(element.width))
  if (element.matches("table")) {
    copy.setAttribute("border", "1")
    copy.style.borderCollapse = "collapse"
  }
  return copy
}

function copyOfCode(content: readonly (Node | string)[]) {
  const code = createElement("pre", content)
  for (const lineBreak of code.querySelectorAll("br")) lineBreak.replaceWith("\n")
  // Diffs have an element for each line, inside of others.
  for (const block of [...code.querySelectorAll("div")].toReversed())
    if (!block.textContent.endsWith("\n")) block.append("\n")
  const text = code.textContent.replace(/\n$/, "")
  // A single line can be pasted into a sentence.
  const copy = createElement(text.includes("\n") ? "pre" : "code", [createSpan(text)])
  plainTexts.set(copy, text)
  return copy
}

function copyOfTable({ table, text }: CopiedTable) {
  const copy = copyOf(table, [...table.childNodes])
  plainTexts.set(copy, text)
  return copy
}

/** Like other marks of a list, it isn't part of the plain text. */
function createCheckBox(isDone: boolean) {
  const box = createElement("span", [])
  box.dataset["mark"] = isDone ? "☑ " : "☐ "
  return box
}

/** Its white space is kept. */
function createSpan(text: string) {
  const span = createElement("span", [text])
  span.style.whiteSpace = "pre-wrap"
  return span
}

function createElement(name: string, content: readonly (Node | string)[]) {
  const element = document.createElement(name)
  element.append(...content)
  return element
}

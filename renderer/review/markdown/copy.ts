// Copies shown text for other programs: with headings, lists and tables, but without the colors and fonts of the theme.
// Formulas become their TeX source, as few programs accept their elements, and citations become plain numbers.

import { escapeHTML } from "#renderer/review/markdown/html.ts"

const INLINE = 'a[href^="http" i], a[href^="mailto:" i], b, code, del, em, i, kbd, s, strong, sub, sup, u'
const BLOCKS = "blockquote, dd, dl, dt, h1, h2, h3, h4, h5, h6, li, ol, p, pre, table, tbody, tfoot, thead, tr, ul"
/** Copied even if they are empty. */
const MARKS = "br, hr, img, td, th"
const ATTRIBUTES = ["align", "alt", "colspan", "href", "rowspan", "src", "start"]
/** A part of one of these is copied with the element around it: a row needs its table. */
const ENCLOSING = `${INLINE}, a, span, dl, ol, pre, pre *, table, tbody, tfoot, thead, tr, ul`
/** Selected text without any of these is copied as the browser does it. */
const REPLACED = "[data-formula], [data-reference], .sr-only"

const isText = (node: Node): node is Text => node.nodeType === Node.TEXT_NODE
const isElement = (node: Node): node is Element => node.nodeType === Node.ELEMENT_NODE
const isImage = (element: Element): element is HTMLImageElement => element.localName === "img"

/** Takes effect wherever text of the page is copied, or dragged into another program. */
export function copyWithoutTheme(page: Document) {
  page.addEventListener("copy", (event) => {
    // Text fields contain only plain text, and editors copy their text themselves.
    const target = event.composedPath()[0] as Node
    if (event.defaultPrevented || (isElement(target) && target.matches("input, textarea"))) return
    if (writeSelection(page, event, event.clipboardData)) event.preventDefault()
  })
  page.addEventListener("dragstart", (event) => {
    // If the target is an element, that is dragged and not the selection.
    const target = event.composedPath()[0] as Node
    if (isText(target) && !target.parentElement?.isContentEditable) writeSelection(page, event, event.dataTransfer)
  })
}

/** Returns the markup of a whole answer, with what is folded in it. */
export const answerMarkup = (answer: Element) => markupOf(copyContent(answer))

/** Returns false if nothing is selected that can be copied. */
function writeSelection(page: Document, event: Event, transfer: DataTransfer | null) {
  const selection = page.getSelection()
  const shadowRoots = event.composedPath().filter((target) => target instanceof ShadowRoot)
  const [selected] = selection?.getComposedRanges({ shadowRoots }) ?? []
  if (!selection || !selected || selected.collapsed || !transfer) return false
  const range = toRange(selected)
  let root = range.commonAncestorContainer
  while (root.parentNode && (!isElement(root) || root.matches(ENCLOSING))) root = root.parentNode
  const copy = copyContent(root, range)
  if (!copy.hasChildNodes()) return false
  const isReplaced = [...page.querySelectorAll(REPLACED)].some((element) => range.intersectsNode(element))
  const text = isReplaced ? textOf(copy, page, selection, selected) : selection.toString()
  // Browsers copy plain text without non-breaking spaces.
  transfer.setData("text/plain", text.replaceAll("\u00a0", " "))
  transfer.setData("text/html", markupOf(copy))
  return true
}

function toRange({ startContainer, startOffset, endContainer, endOffset }: StaticRange) {
  const range = new Range()
  range.setEnd(endContainer, endOffset)
  const startRoot = startContainer.getRootNode()
  // A range can't leave a shadow root, so its whole host is copied.
  if (startRoot instanceof ShadowRoot && startRoot !== endContainer.getRootNode()) range.setStartBefore(startRoot.host)
  else range.setStart(startContainer, startOffset)
  return range
}

/** Returns the text as the browser would copy it. For that, it has to be in the page and selected for a moment. */
function textOf(copy: HTMLElement, page: Document, selection: Selection, selected: StaticRange) {
  const { startContainer, startOffset, endContainer, endOffset } = selected
  const isBackward = selection.direction === "backward"
  copy.style.cssText = "position: fixed; opacity: 0"
  page.body.append(copy)
  selection.selectAllChildren(copy)
  const text = selection.toString()
  if (isBackward) selection.setBaseAndExtent(endContainer, endOffset, startContainer, startOffset)
  else selection.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset)
  copy.remove()
  return text
}

/** Writes out what the styles of the spans did for `textOf`, as many programs ignore them. */
function markupOf(copy: HTMLElement) {
  for (const span of copy.querySelectorAll("span")) {
    const markup = escapeHTML(span.textContent)
    const spaced = markup.replaceAll("\t", "    ").replace(/(?<=\n) | (?= )/g, "&nbsp;")
    span.outerHTML = span.closest("pre") ? markup : spaced.replaceAll("\n", "<br>")
  }
  return copy.innerHTML
}

/** Without a range, everything is copied. Each answer is followed by the sources that its copied part cites. */
function copyContent(root: Node, selected?: Range) {
  const references = new Set<string>()

  function copyChildren(parent: Node, range: Range | undefined): Node[] {
    return [...parent.childNodes].flatMap((child) => {
      if (range && !range.intersectsNode(child)) return []
      if (isText(child)) return copyText(child, range)
      return isElement(child) && !child.matches(".sr-only") ? copyElement(child, range) : []
    })
  }

  function copyElement(element: Element, range: Range | undefined): Node[] {
    const { display, position, userSelect } = getComputedStyle(element)
    if (display === "none" || (range && display !== "contents" && !element.checkVisibility())) return []
    const formula = element.matches("[data-formula]") && formulaSource(element)
    if (formula) return [new Text(formula)]
    const reference = element.getAttribute("data-reference")
    if (reference) {
      references.add(reference)
      return [new Text(`[${element.textContent}]`)]
    }
    // A copy would request an image that was not allowed to load.
    if (isImage(element) && element.naturalWidth === 0) return element.alt ? [new Text(element.alt)] : []
    // Like other marks of a list, they aren't part of the plain text.
    if (element.matches(".task-done")) return [createSpan("☑ ", "user-select: none")]
    if (element.matches(".task-open")) return [createSpan("☐ ", "user-select: none")]

    const content = element.shadowRoot ? copyChildren(element.shadowRoot, undefined) : copyChildren(element, range)
    if (element.matches('[data-component="markdown"]')) content.push(...takeReferences())
    if (element.matches(MARKS) && userSelect !== "none") return [copyOf(element, content)]
    if (content.length === 0) return []
    if (element.matches(BLOCKS)) return [copyOf(element, content)]
    const copies = element.matches(INLINE) ? [copyOf(element, content)] : content
    // The words of a PDF are placed one by one.
    const isInBlock = /^(inline|contents)/.test(display) || position === "absolute"
    return isInBlock || !copies.some(isInline) ? copies : [createElement("div", copies)]
  }

  function takeReferences() {
    const lines = [...references].flatMap((line) => [document.createElement("br"), new Text(line)])
    references.clear()
    return lines.length > 0 ? [createElement("p", lines)] : []
  }

  return createElement("div", [...copyChildren(root, selected), ...takeReferences()])
}

/** Whether a copied node would share its line with what follows. */
const isInline = (node: Node) =>
  isElement(node) ? !node.matches(`${BLOCKS}, div, hr, td, th`) : node.textContent?.trim() !== ""

function copyText(node: Text, range: Range | undefined) {
  if (!node.parentElement) return []
  const { userSelect, whiteSpace } = getComputedStyle(node.parentElement)
  const isFirst = node === range?.startContainer
  const isLast = node === range?.endContainer
  let text = node.data.slice(isFirst ? range.startOffset : 0, isLast ? range.endOffset : undefined)
  if (!text || userSelect === "none") return []
  if (!/^(normal|nowrap)$/.test(whiteSpace)) return [createSpan(text, "white-space: pre-wrap")]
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

function copyOfCode(content: readonly Node[]) {
  const code = createElement("pre", content)
  for (const lineBreak of code.querySelectorAll("br")) lineBreak.replaceWith("\n")
  // Diffs have an element for each line, inside of others.
  for (const block of [...code.querySelectorAll("div")].toReversed())
    if (!block.textContent.endsWith("\n")) block.append("\n")
  const text = code.textContent.replace(/\n$/, "")
  // A single line can be pasted into a sentence.
  return createElement(text.includes("\n") ? "pre" : "code", [createSpan(text, "white-space: pre-wrap")])
}

function createSpan(text: string, style: string) {
  const span = createElement("span", [text])
  span.style.cssText = style
  return span
}

function createElement(name: string, content: readonly (Node | string)[]) {
  const element = document.createElement(name)
  element.append(...content)
  return element
}

// Safe access to DOM nodes. Properties are read from the prototypes because of DOM clobbering: an input with the name
// "childNodes" replaces this property of its form, also in an isolated world.

import { lower, markOfAlignment, markOfKatex, raise } from "#common/document/raised.ts"

export const readProperty = <Of extends object, Name extends keyof Of>(
  type: { prototype: Of },
  object: Of,
  name: Name
): Of[Name] => Reflect.get(type.prototype, name, object)

const typeOf = (node: Node) => readProperty(Node, node, "nodeType")
export const isElement = (node: Node): node is Element => typeOf(node) === Node.ELEMENT_NODE
export const isText = (node: Node): node is Text => typeOf(node) === Node.TEXT_NODE
const isShadow = (node: Node): node is ShadowRoot => typeOf(node) === Node.DOCUMENT_FRAGMENT_NODE

const { getAttribute, matches: matchesSelector, getClientRects, getBoundingClientRect } = Element.prototype
export const tagOf = (element: Element) => readProperty(Element, element, "localName")
export const attribute = (element: Element, name: string) => getAttribute.call(element, name)
export const matches = (element: Element, selector: string) => matchesSelector.call(element, selector)
export const rectsOf = (element: Element) => [...getClientRects.call(element)]
export const boxOf = (element: Element) => getBoundingClientRect.call(element)

export const collapseWhitespace = (text: string) => text.replace(/\s+/g, " ").trim()
export const rawText = (node: Node) => readProperty(Node, node, "textContent") ?? ""
/** Returns the rendered text. Elements that are not HTML don't have `innerText`. */
export const shownText = (element: Element) =>
  collapseWhitespace(
    "innerText" in element ? readProperty(HTMLElement, element as HTMLElement, "innerText") : rawText(element)
  )

/** Returns how a text is written that is raised, lowered, crossed out or a reading aid. Many sites do this by styles alone. */
export function markOf(element: Element, style: CSSStyleDeclaration): ((text: string) => string) | undefined {
  const tag = tagOf(element)
  if (tag === "sup") return raise
  if (tag === "sub") return lower
  if (tag === "rt") return (text) => `(${text})`
  if (style.textDecorationLine === "line-through") return (text) => `~~${text}~~`
  const katexMark = markOfKatex(attribute(element, "style"))
  if (katexMark) return katexMark
  const { verticalAlign, position, top, display, fontSize } = style
  const alignment =
    position === "relative" && verticalAlign === "baseline" ? `${-Number.parseFloat(top)}px` : verticalAlign
  if (alignment === "baseline" || display !== "inline") return undefined
  const outer = parentOf(element)
  const isSmaller = outer !== null && Number.parseFloat(fontSize) < Number.parseFloat(getComputedStyle(outer).fontSize)
  return markOfAlignment(alignment, isSmaller)
}

export const documentOf = (node: Node) => readProperty(Node, node, "ownerDocument") ?? document
/** A page that writes itself anew has none for a moment. */
export const rootOf = (page: Document): Element | null => readProperty(Document, page, "documentElement")
export const findAll = (selector: string) =>
  readProperty(Document, document, "querySelectorAll").call(document, selector)

/** Returns the document of a frame, or null for another element or a cross-origin frame. */
export const innerDocument = (element: Element) =>
  /^i?frame$/.test(tagOf(element))
    ? readProperty(HTMLIFrameElement, element as HTMLIFrameElement, "contentDocument")
    : null

/** Returns the children as they are rendered: with the content of frames and shadow roots, and the nodes in slots. */
export function childrenOf(element: Element): Iterable<Node> {
  const inner = innerDocument(element)
  if (inner) return [rootOf(inner)].filter((root) => root !== null)
  const shadow = readProperty(Element, element, "shadowRoot")
  if (shadow) return shadow.childNodes
  const assigned = tagOf(element) === "slot" ? (element as HTMLSlotElement).assignedNodes() : []
  return assigned.length > 0 ? assigned : readProperty(Node, element, "childNodes")
}

/** Returns the parent as it is rendered. It can be a slot, the host of a shadow root, or a frame. */
function parentOf(node: Node): Element | null {
  const slot = isElement(node) ? readProperty(Element, node, "assignedSlot") : null
  const parent = slot ?? readProperty(Node, node, "parentNode")
  if (!parent || isElement(parent)) return parent
  return isShadow(parent) ? parent.host : frameOf(parent as Document)
}

const frameOf = (page: Document) => readProperty(Document, page, "defaultView")?.frameElement ?? null

export function withAncestors(node: Node) {
  const line = [node]
  for (let at = parentOf(node); at; at = parentOf(at)) line.push(at)
  return line
}

/** Whether a node is still in the page. `isConnected` doesn't work, because it stays true in a removed frame. */
export const isInPage = (node: Node) => withAncestors(node).at(-1) === rootOf(document)

/** Returns the position of a node's frame in the viewport of the page. */
export function originOf(node: Node): { x: number; y: number } {
  const frame = frameOf(documentOf(node))
  if (!frame) return { x: 0, y: 0 }
  const box = boxOf(frame)
  const outer = originOf(frame)
  return { x: outer.x + box.x + frame.clientLeft, y: outer.y + box.y + frame.clientTop }
}

/** Returns the topmost element at a point of the viewport, also inside frames and shadow roots. */
export function elementAt(x: number, y: number, root: Document | ShadowRoot = document): Element | null {
  const find = isShadow(root) ? root.elementFromPoint : readProperty(Document, root, "elementFromPoint")
  const found = find.call(root, x, y)
  const inner = found && innerDocument(found)
  if (inner) {
    const { x: left, y: top } = boxOf(found)
    return elementAt(x - left - found.clientLeft, y - top - found.clientTop, inner) ?? found
  }
  const shadow = found && readProperty(Element, found, "shadowRoot")
  return (shadow && shadow !== root && elementAt(x, y, shadow)) || found
}

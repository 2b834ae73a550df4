// Members of a page's nodes, read from where they are defined: a field with the name "childNodes" takes the place of its
// form's own member, and pictures and forms do the same on the document. That holds in every world.

export const member = <Of extends object, Name extends keyof Of>(
  type: { prototype: Of },
  of: Of,
  name: Name
): Of[Name] => Reflect.get(type.prototype, name, of)

const typeOf = (node: Node) => member(Node, node, "nodeType")
export const isElement = (node: Node): node is Element => typeOf(node) === Node.ELEMENT_NODE
export const isText = (node: Node): node is Text => typeOf(node) === Node.TEXT_NODE
const isShadow = (node: Node): node is ShadowRoot => typeOf(node) === Node.DOCUMENT_FRAGMENT_NODE

const { getAttribute, matches: matchesSelector, getClientRects, getBoundingClientRect } = Element.prototype
export const tagOf = (element: Element) => member(Element, element, "localName")
export const attribute = (element: Element, name: string) => getAttribute.call(element, name)
export const matches = (element: Element, selector: string) => matchesSelector.call(element, selector)
export const rectsOf = (element: Element) => [...getClientRects.call(element)]
export const boxOf = (element: Element) => getBoundingClientRect.call(element)

export const tidy = (text: string) => text.replace(/\s+/g, " ").trim()
export const rawText = (node: Node) => member(Node, node, "textContent") ?? ""
/** As it is drawn, which only elements of HTML tell. */
export const shownText = (element: Element) =>
  tidy("innerText" in element ? member(HTMLElement, element as HTMLElement, "innerText") : rawText(element))

export const documentOf = (node: Node) => member(Node, node, "ownerDocument") ?? document
export const rootOf = (page: Document) => member(Document, page, "documentElement")
export const findAll = (selector: string) => member(Document, document, "querySelectorAll").call(document, selector)

/** Of a frame. Nothing for a page of another site. */
export const innerDocument = (element: Element) =>
  /^i?frame$/.test(tagOf(element)) ? member(HTMLIFrameElement, element as HTMLIFrameElement, "contentDocument") : null

/** As they are drawn: a component's own in place of what it was given, which it shows in its slots. */
export function childrenOf(element: Element): Iterable<Node> {
  const inner = innerDocument(element)
  if (inner) return [rootOf(inner)]
  const shadow = member(Element, element, "shadowRoot")
  if (shadow) return shadow.childNodes
  const given = tagOf(element) === "slot" ? (element as HTMLSlotElement).assignedNodes() : []
  return given.length > 0 ? given : member(Node, element, "childNodes")
}

/** The element around this one, also that of the component or the frame in which it lies. */
function parentOf(node: Node): Element | null {
  const slot = isElement(node) ? member(Element, node, "assignedSlot") : null
  const parent = slot ?? member(Node, node, "parentNode")
  if (!parent || isElement(parent)) return parent
  return isShadow(parent) ? parent.host : frameOf(parent as Document)
}

const frameOf = (page: Document) => member(Document, page, "defaultView")?.frameElement ?? null

export function withAncestors(node: Node) {
  const line = [node]
  for (let at = parentOf(node); at; at = parentOf(at)) line.push(at)
  return line
}

/** A removed frame keeps its document, so its elements still count as connected. */
export const isInPage = (node: Node) => withAncestors(node).at(-1) === rootOf(document)

/** Where the viewport of its document begins, in that of the page. */
export function originOf(node: Node): { x: number; y: number } {
  const frame = frameOf(documentOf(node))
  if (!frame) return { x: 0, y: 0 }
  const [box, outer] = [boxOf(frame), originOf(frame)]
  return { x: outer.x + box.x + frame.clientLeft, y: outer.y + box.y + frame.clientTop }
}

/** What lies uppermost at a point of the viewport, also within frames and components. */
export function elementAt(x: number, y: number, root: Document | ShadowRoot = document): Element | null {
  const find = isShadow(root) ? root.elementFromPoint : member(Document, root, "elementFromPoint")
  const found = find.call(root, x, y)
  const inner = found && innerDocument(found)
  if (inner) {
    const { x: left, y: top } = boxOf(found)
    return elementAt(x - left - found.clientLeft, y - top - found.clientTop, inner) ?? found
  }
  const shadow = found && member(Element, found, "shadowRoot")
  return (shadow && shadow !== root && elementAt(x, y, shadow)) || found
}

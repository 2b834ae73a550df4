/**
 * Updates the children of `shown` to those of `next`, keeping every node that can stay: a selection, a scroll position
 * or an open card survives while its block grows. The view fills the hosts, so only their attributes are compared.
 */
export function morphChildren(shown: Node, next: Node) {
  let current = shown.firstChild
  for (const wanted of Array.from(next.childNodes)) {
    if (!current) shown.appendChild(wanted)
    else current = morphNode(current, wanted).nextSibling
  }
  while (current) {
    const surplus = current
    current = current.nextSibling
    surplus.remove()
  }
}

/** Elements whose content the view fills in. */
export const HOST_SELECTOR =
  '[data-formula], [data-slot="markdown-copy-button"], [data-slot="markdown-citation"], [data-slot="markdown-image"]'

const hostAttributes = [
  "data-slot",
  "data-formula",
  "data-cite",
  "data-page",
  "data-source",
  "data-address",
  "data-picture"
]

/** Returns the node that is in the page afterwards. */
function morphNode(shown: ChildNode, next: ChildNode) {
  if (shown instanceof Text && next instanceof Text) {
    if (!next.data.startsWith(shown.data)) shown.data = next.data
    // Assigning `data` would collapse a selection in it.
    else if (next.length > shown.length) shown.appendData(next.data.slice(shown.length))
    return shown
  }
  if (!(shown instanceof Element && next instanceof Element && isSameKind(shown, next))) {
    shown.replaceWith(next)
    return next
  }
  if (shown.matches(HOST_SELECTOR) || shown.isEqualNode(next)) return shown
  // The reader decides whether a `details` element is open.
  for (const name of shown.getAttributeNames())
    if (!next.hasAttribute(name) && name !== "open") shown.removeAttribute(name)
  for (const { name, value } of next.attributes) if (shown.getAttribute(name) !== value) shown.setAttribute(name, value)
  morphChildren(shown, next)
  return shown
}

const isSameKind = (shown: Element, next: Element) =>
  shown.nodeName === next.nodeName &&
  hostAttributes.every((name) => shown.getAttribute(name) === next.getAttribute(name))

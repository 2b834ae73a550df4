/**
 * Gives `shown` the children of `next`, keeping every node that can stay: a selection, a scroll offset or an open card
 * lives on while its block grows. A host is filled by the view, so only its marks are compared.
 */
export function morphChildren(shown: Node, next: Node) {
  let current = shown.firstChild
  for (const wanted of Array.from(next.childNodes)) {
    if (!current) shown.appendChild(wanted)
    else current = morph(current, wanted).nextSibling
  }
  while (current) {
    const surplus = current
    current = current.nextSibling
    surplus.remove()
  }
}

/** The elements whose content the view makes itself. */
export const HOSTS =
  '[data-formula], [data-slot="markdown-copy-button"], [data-slot="markdown-citation"], [data-slot="markdown-image"]'

const hostMarks = ["data-slot", "data-formula", "data-cite", "data-source", "data-address"]

/** Answers the node that stands in the place afterwards. */
function morph(shown: ChildNode, next: ChildNode) {
  if (shown instanceof Text && next instanceof Text) {
    if (!next.data.startsWith(shown.data)) shown.data = next.data
    // Assigning would collapse a selection in it.
    else if (next.length > shown.length) shown.appendData(next.data.slice(shown.length))
    return shown
  }
  if (!(shown instanceof Element && next instanceof Element && isSameKind(shown, next))) {
    shown.replaceWith(next)
    return next
  }
  if (shown.matches(HOSTS) || shown.isEqualNode(next)) return shown
  // Whether a disclosure is open is the reader's choice.
  for (const name of shown.getAttributeNames())
    if (!next.hasAttribute(name) && name !== "open") shown.removeAttribute(name)
  for (const { name, value } of next.attributes) if (shown.getAttribute(name) !== value) shown.setAttribute(name, value)
  morphChildren(shown, next)
  return shown
}

const isSameKind = (shown: Element, next: Element) =>
  shown.nodeName === next.nodeName && hostMarks.every((name) => shown.getAttribute(name) === next.getAttribute(name))

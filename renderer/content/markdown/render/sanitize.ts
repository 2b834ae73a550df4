// A model's HTML is shown in a page that has access to the desktop bridge. It must not run scripts, load anything,
// cover the page or imitate its controls.

import createPurifier from "dompurify"
import { isWebOrMailAddress } from "#common/network/web-address.ts"
import { allowedAttributes, drawingTags, htmlTags, linkedFile } from "#renderer/content/markdown/html.ts"
import { checksum } from "#renderer/kit/checksum.ts"

const purifier = createPurifier()
// The kit's styles select data attributes, with which an answer could imitate a dialog.
purifier.setConfig({
  ALLOWED_TAGS: [...htmlTags, ...drawingTags],
  ALLOWED_ATTR: allowedAttributes,
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  RETURN_DOM: true
})

const allowedClass = /^(shiki|Kestrune|formula|task-(open|done)|language-\S+)$/
const allowedStyle = /^(color|background-color|fill|stroke|font-(family|size|style|weight))$/
const animatableAttributes =
  /^(r|[rc]?[xy]|[xy][12]|width|height|d|points|opacity|fill(-opacity)?|stroke(-width|-opacity)?|transform)$/i

export function sanitizeMarkdown(html: string) {
  if (!purifier.isSupported) return ""
  const body: unknown = purifier.sanitize(html)
  if (!(body instanceof Element)) return ""
  const idPrefix = `markdown-${checksum(html)}-`
  for (const element of body.querySelectorAll("*")) restrictElement(element, idPrefix)
  return body.innerHTML
}

function restrictElement(element: Element, idPrefix: string) {
  const classes = [...element.classList]
  element.classList.remove(...classes.filter((name) => !allowedClass.test(name)))
  if (element.classList.length === 0) element.removeAttribute("class")
  if (element instanceof HTMLElement || element instanceof SVGElement) restrictStyle(element)
  if (element instanceof SVGElement) restrictDrawing(element, idPrefix)
  else element.removeAttribute("id")
  if (element instanceof HTMLAnchorElement) restrictLink(element)
  else element.removeAttribute("href")
  if (element instanceof HTMLImageElement) restrictImage(element)
}

function restrictStyle(element: HTMLElement | SVGElement) {
  if (!element.hasAttribute("style")) return
  const allowedStyles = [...element.style]
    .map((name) => [name, element.style.getPropertyValue(name)] as const)
    .filter(([name, value]) => allowedStyle.test(name) && value && !mayLoad(value))
  if (allowedStyles.length === 0) return element.removeAttribute("style")
  element.setAttribute("style", allowedStyles.map((declaration) => declaration.join(":")).join(";"))
}

/** Markers and gradients need ids. The prefix keeps them from shadowing globals or clashing with other drawings. */
function restrictDrawing(element: SVGElement, idPrefix: string) {
  if (
    element instanceof SVGAnimationElement &&
    !animatableAttributes.test(element.getAttribute("attributeName") ?? "")
  ) {
    return element.remove()
  }
  for (const name of element.getAttributeNames()) {
    const value = element.getAttribute(name)?.trim() ?? ""
    const reference = /^url\(["']?#([\w-]+)["']?\)$/.exec(value)?.[1]
    if (name === "id") element.id = idPrefix + value
    else if (reference) element.setAttribute(name, `url(#${idPrefix}${reference})`)
    else if (mayLoad(value) || (value === "auto" && /^(width|height)$/.test(name))) element.removeAttribute(name)
  }
}

/** Whether a CSS value may load something. A backslash can spell "url" in escaped form. */
const mayLoad = (value: string) => /url|image|src|\\/i.test(value)

function restrictLink(link: HTMLAnchorElement) {
  const address = link.getAttribute("href") ?? ""
  const file = linkedFile(address)
  if (file) {
    link.title = link.dataset["file"] = file
    return
  }
  if (!isWebOrMailAddress(address)) return link.replaceWith(...link.childNodes)
  link.target = "_blank"
  link.relList.add("noopener", "noreferrer")
  // Shows the address as a tooltip, as the window has no status bar.
  link.title = link.href
}

/**
 * Images become placeholders, which the view fills. A remote one is loaded on a click only, as its address can carry the
 * user's data away.
 */
function restrictImage(image: HTMLImageElement) {
  const address = image.getAttribute("src") ?? ""
  if (/^data:image\//i.test(address)) return
  const placeholder = image.ownerDocument.createElement("span")
  const url = URL.parse(address)
  const picture = linkedFile(address)
  const imageData = { slot: "markdown-image", alt: image.alt }
  if (url && /^https?:$/.test(url.protocol)) Object.assign(placeholder.dataset, { ...imageData, address: url.href })
  else if (picture) Object.assign(placeholder.dataset, { ...imageData, picture })
  else placeholder.textContent = image.alt || address
  image.replaceWith(placeholder)
}

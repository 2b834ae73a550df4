/*
 * Scrolls the element behind a ref into view and describes it by its attributes, content, options
 * and position. A ref without an element ends the call with undefined before anything moves. A
 * field gives its value through `valueOf`, any other element its text through the recursive
 * `textWithMarks`, so the two are never both filled.
 */
import type { Injected } from "#desktop/workbench/injected/contract.ts"
import { isField, labelsOf, nameOf, typeOf, valueOf } from "#desktop/workbench/injected/research/control.ts"
import {
  attribute,
  boxOf,
  childrenOf,
  collapseWhitespace,
  isElement,
  isText,
  markOf,
  originOf,
  rawText,
  tagOf
} from "#desktop/workbench/injected/research/dom.ts"
import { findRef } from "#desktop/workbench/injected/research/refs.ts"
import { isHidden } from "#desktop/workbench/injected/research/visible.ts"

const MAX_TEXT = 4000
const MAX_OPTIONS = 200

const detail: Injected<"research-detail"> = (ref) => {
  const target = findRef(ref)?.node
  if (!target) return undefined
  target.scrollIntoView({ block: "center", behavior: "instant" })
  // Measured after the scroll, which can change where the element lies in the viewport.
  const { x, y, width, height } = boxOf(target)
  const origin = originOf(target)
  const link = tagOf(target) === "a" ? (target as HTMLAnchorElement).href : ""
  const options = tagOf(target) === "select" ? [...(target as HTMLSelectElement).options] : []
  const members = {
    tag: tagOf(target),
    type: typeOf(target),
    role: attribute(target, "role"),
    name: nameOf(target) || labelsOf(target),
    text: isField(target) ? "" : collapseWhitespace(textWithMarks(target)).slice(0, MAX_TEXT),
    value: isField(target) ? valueOf(target) : "",
    url: link,
    options: options.slice(0, MAX_OPTIONS).map(({ text }) => collapseWhitespace(text))
  }
  // Empty strings, empty lists and a null role are dropped, so a missing key means that nothing
  // was found.
  const nonEmpty = Object.entries(members).filter(([, value]) => value?.length)
  const bounds = [origin.x + x, origin.y + y, width, height].map(Math.round)
  return { ...Object.fromEntries(nonEmpty), bounds }
}
export default detail

/** Returns the visible text. `innerText` would make raised characters a part of the number before them. */
function textWithMarks(node: Node): string {
  if (isText(node)) return rawText(node)
  if (!isElement(node) || /^(script|style|noscript|template)$/.test(tagOf(node))) return ""
  const style = getComputedStyle(node)
  if (isHidden(node, style)) return ""
  const text = Array.from(childrenOf(node), textWithMarks).join("")
  const mark = markOf(node, style)
  // Blocks get blanks on both sides, so that neighbours "a" and "b" don't become "ab". The caller
  // collapses the surplus.
  return mark ? mark(text) : /^(inline|contents|ruby)/.test(style.display) ? text : ` ${text} `
}

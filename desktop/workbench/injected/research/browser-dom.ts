// Converts a page to text for the agent. Elements that can be clicked or filled in appear in square brackets, with the
// ref by which the agent can use them.

import type { PageReading, ReadingOptions } from "#desktop/workbench/injected/research/contract.ts"
import {
  CLICKABLE,
  hintOf,
  isField,
  kindOf,
  labelsOf,
  nameOf,
  shorten,
  stateOf
} from "#desktop/workbench/injected/research/control.ts"
import {
  attribute,
  boxOf,
  childrenOf,
  innerDocument,
  isElement,
  isText,
  rawText,
  readProperty,
  rootOf,
  tagOf,
  withAncestors
} from "#desktop/workbench/injected/research/dom.ts"
import { findRef, knownRefs } from "#desktop/workbench/injected/research/refs.ts"
import { isFarAbove, isHidden } from "#desktop/workbench/injected/research/visible.ts"

const MAX_LENGTH = 10_000
const MAX_ELEMENTS = 10_000
const MAX_LABEL = 240
/** Longer elements get their own lines. */
const MAX_INLINE_LENGTH = 200
/** Smaller frames are invisible to users, for example for statistics. */
const MIN_FRAME_PX = 50
const SKIPPED_TAGS = /^(script|style|noscript|template|head|svg|canvas|video|audio|object|embed|datalist)$/

/** Returns undefined if the element to begin with no longer exists. */
export function browserDOM({ from, count, onlyChanges }: ReadingOptions): PageReading | undefined {
  const known = knownRefs()
  const previousReading = known?.url === location.href ? known : undefined
  const rest = from !== undefined && previousReading?.rest?.ref === from ? previousReading.rest : undefined
  const start =
    rest?.node.deref() ?? (from ? findRef(from)?.node : onlyChanges ? previousReading?.start?.deref() : undefined)
  if (from && !start) return undefined

  // Refs of earlier parts of the page stay valid.
  const stillValid = rest || onlyChanges ? [...(previousReading?.nodes ?? [])].filter(([ref]) => findRef(ref)) : []
  const nodes = new Map(stillValid)
  const names = known?.names ?? new WeakMap<Element, string>()
  const startPath = new Set(start && withAncestors(start))
  const text = createText(MAX_LENGTH)
  let isBefore = start !== undefined
  let isCutAbove = false
  let end: { node: Node; offset: number } | undefined
  let visitedCount = 0
  /** The number of controls and short table cells around the current node. Within them, no new line begins. */
  let depth = 0

  function visit(node: Node, isPointed: boolean) {
    if (end) return
    if (isBefore && node !== start) {
      if (startPath.has(node) && isElement(node)) visitChildren(node, isPointed)
      return
    }
    const offset = isBefore && rest ? rest.offset : 0
    isBefore = false
    if (isText(node)) return writeText(node, offset)
    if (!isElement(node) || SKIPPED_TAGS.test(tagOf(node))) return
    if (text.room() === 0 || ++visitedCount > MAX_ELEMENTS) end = { node, offset: 0 }
    else visitElement(node, isPointed)
  }

  function visitElement(element: Element, wasPointed: boolean) {
    const style = getComputedStyle(element)
    if (isHidden(element, style)) return
    const tag = tagOf(element)
    const isFrame = /^i?frame$/.test(tag)
    const isInline = !isFrame && tag !== "br" && /^(inline|contents|ruby)/.test(style.display)
    if (!start && !isInline && boxOf(element).height > 0 && isFarAbove(element)) return void (isCutAbove = true)

    const isCell = style.display === "table-cell" && rawText(element).length <= MAX_INLINE_LENGTH
    const endBlock = () => (depth > 0 ? text.write(" ") : text.endLine())
    const isSpaced = isInline && hasSpacing(style)
    if (isSpaced) text.write(" ")
    if (!isInline && !isCell) endBlock()
    if (depth === 0) text.write(linePrefixOf(tag))

    const isPointed = style.cursor === "pointer"
    const kind = kindOf(element, isPointed && !wasPointed && depth === 0)
    if (isCell) depth++
    if (kind) visitControl(element, kind, isPointed)
    else if (tag === "img") text.write(imageText(element))
    else if (isFrame && !innerDocument(element)) text.write(foreignFrameText(element))
    else visitChildren(element, isPointed)
    if (isCell) depth--

    if (isSpaced) text.write(" ")
    if (isCell) text.endCell()
    else if (!isInline) endBlock()
  }

  function visitChildren(element: Element, isPointed: boolean) {
    for (const child of childrenOf(element)) visit(child, isPointed)
  }

  function visitControl(element: Element, kind: string, isPointed: boolean) {
    const ref = refFor(element)
    const name = nameOf(element)
    const content = isField(element) ? "" : rawText(element)
    nodes.set(ref, { node: new WeakRef(element), label: name || labelsOf(element) || shorten(content, MAX_LABEL) })
    text.write(`[${ref} ${kind} `)
    // A large clickable element, such as a card, isn't put into brackets with all its text.
    if (kind === CLICKABLE && content.length > MAX_INLINE_LENGTH) {
      text.closeBracket()
      text.write(" ")
      return visitChildren(element, isPointed)
    }
    const before = text.length()
    depth++
    if (!isField(element)) visitChildren(element, isPointed)
    depth--
    if (text.length() === before) text.write(name || hintOf(element))
    for (const state of stateOf(element)) text.write(` ${state}`)
    text.closeBracket()
  }

  /** Returns the ref of an element, which is permanent and never used for another one. */
  function refFor(element: Element) {
    const name = names.get(element) ?? `e${++count}`
    names.set(element, name)
    return name
  }

  function writeText(node: Text, offset: number) {
    const content = rawText(node).slice(offset)
    const room = text.room()
    text.write(content.slice(0, room))
    if (content.slice(room).trim()) end = { node, offset: offset + room }
  }

  visit(rootOf(document), false)
  text.endLine()
  const lines = text.lines()
  const restRef = end && `e${++count}`
  globalThis.researchRefs = {
    url: location.href,
    nodes,
    names,
    lines: new Set(lines),
    start: start && new WeakRef(start),
    rest: end && { ref: restRef!, node: new WeakRef(end.node), offset: end.offset }
  }
  const hasOnlyChanges = onlyChanges === true && previousReading !== undefined
  return {
    url: location.href,
    title: readProperty(Document, document, "title"),
    type: readProperty(Document, document, "contentType"),
    lines: hasOnlyChanges ? lines.filter((line) => !previousReading.lines.has(line)) : lines,
    hasOnlyChanges,
    removedCount: hasOnlyChanges ? [...previousReading.lines].filter((line) => !lines.includes(line)).length : 0,
    isCutAbove,
    rest: restRef,
    count
  }
}

/**
 * Whether the element is separated from its neighbours without a blank. Many sites put only a margin between authors.
 */
const hasSpacing = ({ display, marginLeft, marginRight, paddingLeft, paddingRight }: CSSStyleDeclaration) =>
  display.startsWith("inline-") || [marginLeft, marginRight, paddingLeft, paddingRight].some((width) => width !== "0px")

function linePrefixOf(tag: string) {
  const level = Number(/^h([1-6])$/.exec(tag)?.[1])
  return level ? `${"#".repeat(level)} ` : tag === "li" ? "- " : ""
}

function imageText(element: Element) {
  const name = nameOf(element)
  return name.length > 1 ? `（图：${name}）` : ""
}

function foreignFrameText(element: Element) {
  const { width, height } = boxOf(element)
  const isSeen = width >= MIN_FRAME_PX && height >= MIN_FRAME_PX
  return isSeen ? `（内嵌页面，属于另一个网站，没有读取：${attribute(element, "src") ?? ""}）` : ""
}

/** Builds the text line by line, without superfluous blanks. */
function createText(maxLength: number) {
  const lines: string[] = []
  let line = ""
  let length = 0

  return {
    room: () => Math.max(maxLength - length, 0),
    length: () => length,
    lines: () => lines,
    write(text: string) {
      const collapsed = text.replace(/\s+/g, " ")
      const added = line === "" || line.endsWith(" ") ? collapsed.trimStart() : collapsed
      line += added
      length += added.length
    },
    closeBracket() {
      line = `${line.trimEnd()}]`
    },
    endCell() {
      if (line.trim()) line = `${line.trimEnd()} | `
    },
    endLine() {
      // Keeps the prefix of a heading or list item until its text follows.
      if (/^(#+|-) *$/.test(line)) return
      const finished = line.replace(/[\s|]+$/, "")
      if (finished) lines.push(finished)
      line = ""
    }
  }
}

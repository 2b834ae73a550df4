// Converts a page to text for the agent. Elements that can be clicked or filled in appear in square brackets, with the
// ref by which the agent can use them.

import { mathToLatex, quoteFormula } from "#common/document/formula/math-ml.ts"
import { type TableGrid, tableGrid } from "#common/document/web-table.ts"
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
  markOf,
  matches,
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
/** A row of a table isn't cut off before it is so much longer than the rest of the text. */
const MAX_ROW_LENGTH = 2000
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
  let isInRow = false
  const grids = new Map<Element, TableGrid<Element> | undefined>()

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
    if (room() === 0 || ++visitedCount > MAX_ELEMENTS) end = { node, offset: 0 }
    else visitElement(node, isPointed)
  }

  function visitElement(element: Element, wasPointed: boolean) {
    const style = getComputedStyle(element)
    const tag = tagOf(element)
    if (isDrawnFormula(element)) return text.write(quoteFormula(attribute(element, "alt") ?? ""))
    if (isHidden(element, style)) return
    if (tag === "math") return text.write(mathToLatex(element))
    const isFrame = /^i?frame$/.test(tag)
    const isInline = !isFrame && tag !== "br" && /^(inline|contents|ruby)/.test(style.display)
    if (!start && !isInline && boxOf(element).height > 0 && isFarAbove(element)) return void (isCutAbove = true)

    const isCell = !isInRow && style.display === "table-cell" && rawText(element).length <= MAX_INLINE_LENGTH
    const endBlock = () => (depth > 0 ? text.write(" ") : text.endLine())
    const mark = markOf(element, style)
    const isSpaced = isInline && !mark && hasSpacing(style)
    if (isSpaced) text.write(" ")
    if (!isInline && !isCell) endBlock()
    if (depth === 0) text.write(linePrefixOf(tag))

    const isPointed = style.cursor === "pointer"
    const kind = kindOf(element, isPointed && !wasPointed && depth === 0)
    const position = text.position()
    if (isCell || mark) depth++
    if (kind) visitControl(element, kind, isPointed)
    else if (tag === "img") text.write(imageText(element))
    else if (isFrame && !innerDocument(element)) text.write(foreignFrameText(element))
    else visitChildren(element, isPointed)
    if (isCell || mark) depth--
    if (mark) text.rewriteFrom(position, mark)

    if (isSpaced) text.write(" ")
    if (isCell) text.endCell()
    else if (!isInline) endBlock()
  }

  function visitChildren(element: Element, isPointed: boolean) {
    const row = isInRow ? undefined : rowOf(element)
    if (row) return visitRow(row, isPointed)
    for (const child of childrenOf(element)) visit(child, isPointed)
  }

  /** Returns the cells of a row by their columns, if it belongs to a table of data. */
  function rowOf(element: Element) {
    const table = tagOf(element) === "tr" ? element.closest("table") : null
    if (table && !grids.has(table)) grids.set(table, tableGrid<Element>(table))
    return table && grids.get(table)?.get(element)
  }

  function visitRow(cells: Iterable<Element | string | undefined>, isPointed: boolean) {
    isInRow = true
    depth++
    if (!isBefore) text.write("| ")
    for (const cell of cells) {
      const position = text.position()
      if (typeof cell === "object") visit(cell, isPointed)
      else if (!isBefore) text.write(cell ?? "")
      if (isBefore || end) continue
      text.rewriteFrom(position, (written) => written.replaceAll("|", "\\|"))
      text.endCell()
    }
    depth--
    isInRow = false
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
    const length = room()
    text.write(content.slice(0, length))
    if (content.slice(length).trim()) end = { node, offset: offset + length }
  }

  const room = () => text.room(isInRow ? MAX_ROW_LENGTH : 0)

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

/** Encyclopedias show the picture of a formula, but hide its text from everybody except screen readers. */
function isDrawnFormula(element: Element) {
  const hidden = matches(element, ":has(math) + img") ? readProperty(Element, element, "previousElementSibling") : null
  return hidden !== null && isHidden(hidden)
}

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
    room: (extra = 0) => Math.max(maxLength + extra - length, 0),
    length: () => length,
    lines: () => lines,
    write(text: string) {
      const collapsed = text.replace(/\s+/g, " ")
      const added = line === "" || line.endsWith(" ") ? collapsed.trimStart() : collapsed
      line += added
      length += added.length
    },
    position: () => line.length,
    /** Rewrites the part of the current line that begins at a position. */
    rewriteFrom(start: number, rewrite: (written: string) => string) {
      const written = line.slice(start)
      const rewritten = rewrite(written)
      line = line.slice(0, start) + rewritten
      length += rewritten.length - written.length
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

// Converts a page to text for the agent. Elements that can be clicked or filled in appear in square brackets, with the
// ref by which the agent can use them.

import { mathToLatex, quoteFormula } from "#common/document/formula/math-ml.ts"
import { closeMark } from "#common/document/raised.ts"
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
import { tableAround, type TableGrid, tableGrid } from "#desktop/workbench/injected/research/table.ts"
import { isFarAbove, isHidden } from "#desktop/workbench/injected/research/visible.ts"

const MAX_LENGTH = 10_000
const MAX_ELEMENTS = 10_000
const MAX_LABEL = 240
/** Longer elements get their own lines. */
const MAX_INLINE_LENGTH = 200
/** A row of a table isn't cut off before it is so much longer than the rest of the text. */
const MAX_ROW_LENGTH = 2000
const PART_OF_WORD = /[^\s\p{Script=Han}]{1,50}$/u
/** Smaller frames are invisible to users, for example for statistics. */
const MIN_FRAME_PX = 50
/** A formula that is hidden from screen readers although there is no other for them. */
const ONLY_FORMULA = ".katex-html:first-child"
const OWN_LINES = "table, pre"
const SKIPPED_TAGS = /^(script|style|noscript|template|head|canvas|video|audio|object|embed|datalist)$/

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
  /** Whether line breaks and blanks are shown as they are in the source. */
  let isPreformatted = false
  const grids = new Map<Element, TableGrid | undefined>()
  const itemNumbers = new Map<Element, number>()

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
    if (isHidden(element, style) && !matches(element, ONLY_FORMULA)) return
    if (tag === "svg") return writeLabels(element)
    if (tag === "math") return text.write(mathToLatex(element))
    const isFrame = /^i?frame$/.test(tag)
    const isInline =
      !isFrame && tag !== "br" && (/^(inline|contents|ruby)/.test(style.display) || isForScreenReaders(style))
    if (!start && !isInline && boxOf(element).height > 0 && isFarAbove(element)) return void (isCutAbove = true)

    const isCell =
      !isInRow &&
      style.display === "table-cell" &&
      rawText(element).length <= MAX_INLINE_LENGTH &&
      element.querySelector(OWN_LINES) === null
    const endBlock = () => (depth > 0 ? text.write(" ") : text.endLine())
    const mark = markOf(element, style)
    const isSpaced = isInline && !mark && hasSpacing(style)
    if (isSpaced) text.write(" ")
    if (!isInline && !isCell) {
      endBlock()
      if (depth === 0) text.begin(linePrefixOf(element, style))
    }

    const isPointed = style.cursor === "pointer"
    const kind = kindOf(element, isPointed && !wasPointed && depth === 0)
    const position = text.position()
    const wasPreformatted = isPreformatted
    isPreformatted = /^(pre|break-spaces)/.test(style.whiteSpace)
    if (isCell || mark) depth++
    if (kind) visitControl(element, kind, isPointed)
    else if (tag === "img") text.write(imageText(element))
    else if (isFrame && !innerDocument(element)) text.write(foreignFrameText(element))
    else visitChildren(element, isPointed)
    if (isCell || mark) depth--
    isPreformatted = wasPreformatted
    if (mark) text.rewriteFrom(position, (written) => closeMark(mark(written), digitBehind(element)))

    if (isSpaced) text.write(" ")
    if (isCell) text.endCell()
    else if (!isInline) endBlock()
  }

  /** Writes the labels of a chart or a map. */
  function writeLabels(drawing: Element) {
    for (const label of drawing.querySelectorAll("text")) text.write(` ${rawText(label)} `)
  }

  function visitChildren(element: Element, isPointed: boolean) {
    const row = isInRow ? undefined : rowOf(element)
    if (row) return visitRow(row, isPointed)
    for (const child of childrenOf(element)) visit(child, isPointed)
  }

  /** Returns the cells of a row by their columns, if it belongs to a table of data. */
  function rowOf(element: Element) {
    const table = tableAround(element)
    if (table && !grids.has(table)) grids.set(table, tableGrid(table))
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
    // The rest begins with a whole word or number.
    const visible = content.length > length ? content.slice(0, length).replace(PART_OF_WORD, "") : content
    if (isPreformatted && depth === 0) text.writeLines(visible)
    else text.write(visible)
    if (content.slice(visible.length).trim()) end = { node, offset: offset + visible.length }
  }

  function linePrefixOf(element: Element, { listStyleType }: CSSStyleDeclaration) {
    const tag = tagOf(element)
    const level = Number(/^h([1-6])$/.exec(tag)?.[1])
    if (level) return `${"#".repeat(level)} `
    if (tag !== "li") return ""
    return listStyleType === "decimal" && !matches(element, "ol[reversed] > li") ? `${numberOf(element)}. ` : "- "
  }

  /** Returns the number of a list's item. Footnotes and references are quoted by it. */
  function numberOf(item: Element) {
    const list = item.parentElement
    const before = itemNumbers.get(item.previousElementSibling ?? item)
    const start = Number.parseInt((list && attribute(list, "start")) ?? "1", 10)
    const position = () => Array.from(list?.children ?? []).indexOf(item)
    const number =
      Number.parseInt(attribute(item, "value") ?? "", 10) || (before === undefined ? start + position() : before + 1)
    itemNumbers.set(item, number)
    return number
  }

  const room = () => text.room(isInRow ? MAX_ROW_LENGTH : 0)

  const root = rootOf(document)
  if (root) visit(root, false)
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

function digitBehind(element: Element) {
  const next = readProperty(Node, element, "nextSibling")
  return next && isText(next) ? (/^\d/.exec(rawText(next))?.[0] ?? "") : ""
}

/** Formulas for screen readers are cut off, but belong to their line. */
const isForScreenReaders = ({ position, clip, clipPath }: CSSStyleDeclaration) =>
  position === "absolute" && (clip !== "auto" || clipPath.startsWith("inset"))

/** Encyclopedias show the picture of a formula, but hide its text from everybody except screen readers. */
function isDrawnFormula(element: Element) {
  const hidden = matches(element, ":has(math) + img") ? readProperty(Element, element, "previousElementSibling") : null
  return hidden !== null && isHidden(hidden)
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
  /** The sign of a heading or list item, to which text is still to be added. */
  let prefix = ""

  function endLine() {
    if (line !== "" && line === prefix) return
    const finished = line.replace(/[\s|]+$/, "")
    if (finished) lines.push(finished)
    line = ""
  }

  return {
    room: (extra = 0) => Math.max(maxLength + extra - length, 0),
    length: () => length,
    lines: () => lines,
    begin(sign: string) {
      if (sign === "") return
      line = sign
      prefix = sign
      length += sign.length
    },
    /** Writes preformatted text, such as code. */
    writeLines(text: string) {
      for (const [index, content] of text.split("\n").entries()) {
        if (index > 0) endLine()
        line += content
        length += content.length
      }
    },
    write(text: string) {
      const collapsed = text.replace(/[\u00AD\u200B]+/g, "").replace(/\s+/g, " ")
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
      line = `${line.trimEnd()} | `
    },
    endLine
  }
}

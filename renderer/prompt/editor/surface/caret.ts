// Converts between the page's selection and offsets in the prompt's text.

import { readSegments } from "#renderer/prompt/editor/surface/markup.ts"

type Point = readonly [node: Node, offset: number]

/** Returns undefined while the selection is outside the element. */
export function editorSelection(element: HTMLElement) {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  if (!range || !element.contains(range.commonAncestorContainer)) return undefined
  const start = offsetOf(element, [range.startContainer, range.startOffset])
  return { start, end: range.collapsed ? start : offsetOf(element, [range.endContainer, range.endOffset]) }
}

/** An offset inside a mention means the mention's end. One beyond the text means the end of the text. */
export function setEditorCursor(element: HTMLElement, start: number, end = start) {
  getSelection()?.setBaseAndExtent(...pointAt(element, start), ...pointAt(element, end))
}

/** Moves the selection over adjacent caret anchors, so that no key press is spent on one. */
export function stepOverCaretAnchors(element: HTMLElement, direction: "forward" | "backward") {
  const range = editorSelection(element)
  const selection = getSelection()
  if (!range || !selection) return
  const segmentBehindAnchor = (offset: number) =>
    readSegments(element).findLast(({ start, startInNode }) => startInNode > 0 && start === offset)
  if (!segmentBehindAnchor(range.start) && !segmentBehindAnchor(range.end)) return
  const [anchor, focus] = selection.direction === "backward" ? [range.end, range.start] : [range.start, range.end]
  const segment = direction === "forward" ? segmentBehindAnchor(focus) : undefined
  const focusPoint: Point = segment ? [segment.node, segment.startInNode] : pointAt(element, focus)
  const [node, offset] = focusPoint
  // Setting the selection ends the current undo step, even if the selection doesn't change.
  if (selection.isCollapsed && selection.focusNode === node && selection.focusOffset === offset) return
  selection.setBaseAndExtent(...(anchor === focus ? focusPoint : pointAt(element, anchor)), node, offset)
}

/** Browsers scroll to a caret that was moved by keys, but not to one that was set by a script. */
export function scrollCaretIntoView(element: HTMLElement) {
  const selection = getSelection()
  if (!selection?.rangeCount || !element.contains(selection.anchorNode)) return
  if (editorSelection(element)?.end === editorLength(element)) return element.scrollTo({ top: element.scrollHeight })
  const caret = selection.getRangeAt(0).getBoundingClientRect()
  const box = element.getBoundingClientRect()
  if (caret.height === 0) return
  const margin = caret.height / 2
  element.scrollTop += Math.min(0, caret.top - margin - box.top) + Math.max(0, caret.bottom + margin - box.bottom)
}

export function editorLength(element: HTMLElement) {
  const last = readSegments(element).at(-1)
  return last ? last.start + last.text.length : 0
}

function offsetOf(element: HTMLElement, [container, offset]: Point) {
  const caret = new Range()
  caret.setStart(container, offset)
  let position = 0
  for (const { node, text, start, startInNode } of readSegments(element)) {
    const isInRun = node === container && node instanceof Text && offset <= startInNode + text.length
    if (isInRun) return start + offset - startInNode
    if (node === container.childNodes[offset]) return start
    if (caret.comparePoint(node, 0) > 0) break
    position = start + text.length
  }
  return position
}

function pointAt(element: HTMLElement, offset: number): Point {
  const segments = readSegments(element)
  const segment = segments.find(({ start, text }) => offset <= start + text.length) ?? segments.at(-1)
  if (!segment) return [element, 0]
  const { node, text, start, startInNode } = segment
  const offsetInSegment = Math.max(0, Math.min(offset - start, text.length))
  if (node instanceof Text) return [node, startInNode + offsetInSegment]
  const parent = node.parentNode ?? element
  return [parent, [...parent.childNodes].indexOf(node) + (offsetInSegment > 0 ? 1 : 0)]
}

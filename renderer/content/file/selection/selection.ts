// Selects lines. The code view handles drags over line numbers; a selection of text is turned into one of lines here.

import { type Accessor, createEffect, onCleanup, untrack } from "solid-js"
import { lineOfNode } from "#renderer/content/file/code/code-rows.ts"
import type { CodeView } from "#renderer/content/file/code/code-view.ts"
import type { FileProps, LinePlace } from "#renderer/content/file/props.ts"
import { createLineKeys } from "#renderer/content/file/selection/keys.ts"
import { fixDiffSelection, isSingleLine, rangeBetween, rowsOfRange } from "#renderer/content/file/selection/range.ts"
import {
  linesIn,
  markSelectedText,
  type SelectedText,
  selectedTextIn,
  selectText,
  textOfLines,
  textToEdge
} from "#renderer/content/file/selection/selected-text.ts"
import { equalSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"

type Selected = SelectedLineRange | null

export function createLineSelection(props: FileProps, view: Accessor<CodeView | undefined>) {
  /** Kept for a view that isn't drawn yet or is replaced. */
  let lastSelection: Selected = null
  let numberDragMoved = false
  /** The line in which the selection of text began. */
  let anchor: LinePlace | undefined
  /** The lines of selected text whose rows aren't all in the DOM any more. */
  let partlyDrawnLines: Selected = null
  /** The selected text of `lines`. The editor of a comment takes the focus, which ends the browser's own selection. */
  let selectedText: (SelectedText & { lines: Selected }) | undefined
  let textDrag: AbortController | undefined
  let frame = 0
  onCleanup(() => {
    textDrag?.abort()
    forgetText()
    cancelAnimationFrame(frame)
  })

  function normalize(range: Selected) {
    const codeView = view()
    return range && codeView?.isDiff && codeView.isReady() ? fixDiffSelection(range, codeView.rowIndex) : range
  }

  function remember(range: Selected) {
    lastSelection = normalize(range)
    if (selectedText && !equalSelectedLines(selectedText.lines, lastSelection)) forgetText()
  }

  function apply(range: Selected) {
    remember(range)
    if (view()?.isReady()) view()?.select(lastSelection)
  }

  function markText() {
    const root = view()?.root()
    if (selectedText && root && props.enableLineSelection) markSelectedText(root, selectedText)
  }

  function forgetText() {
    if (selectedText) markSelectedText()
    selectedText = undefined
  }

  function changeSelection(range: Selected) {
    remember(range)
    props.onLineSelected?.(lastSelection)
  }

  function endNumberDrag(range: Selected) {
    const selected = normalize(range)
    const moved = numberDragMoved
    numberDragMoved = false
    // A click on the only selected line clears it, and the library reports that only at the end.
    if (!selected && lastSelection) changeSelection(null)
    lastSelection = selected
    props.onLineSelectionEnd?.(selected)
    if (moved && selected && !isSingleLine(selected))
      frame = requestAnimationFrame(() => props.onLineNumberSelectionEnd?.(selected))
  }

  /** Remembers selected text until the button or key that changes the selection is released. */
  function followText(...ends: ("pointerup" | "pointercancel" | "keyup")[]) {
    partlyDrawnLines = null
    forgetText()
    textDrag?.abort()
    const { signal } = (textDrag = new AbortController())
    document.addEventListener("selectionchange", selectLinesOfText, { signal })
    for (const end of ends) window.addEventListener(end, endTextDrag, { signal })
  }

  function onPointerDown(event: PointerEvent) {
    const target = event.composedPath()[0]
    const line = target instanceof Node && lineOfNode(target)
    if (event.button === 2 && line) restoreSelection(line)
    if (event.button !== 0 || !line) return
    if (!event.shiftKey) anchor = line
    followText("pointerup", "pointercancel")
  }

  function selectLinesOfText() {
    const codeView = view()
    const text = codeView && readShadowLineSelection(codeView, anchor)
    if (!text) return undefined
    const { from, to, isCut } = text
    const range = codeView.isDiff ? rangeBetween(from, to) : { start: from.lineNumber, end: to.lineNumber }
    partlyDrawnLines = isCut ? normalize(range) : null
    if (props.enableLineSelection && !equalSelectedLines(range, lastSelection)) {
      apply(range)
      props.onLineSelected?.(lastSelection)
    }
    return range
  }

  function endTextDrag() {
    textDrag?.abort()
    const range = selectLinesOfText()
    const root = view()?.root()
    if (!range || !root) return
    if (!partlyDrawnLines) selectedText = { ...selectedTextIn(root), lines: lastSelection }
    if (!props.enableLineSelection) return
    markText()
    props.onLineSelectionEnd?.(lastSelection)
  }

  /** Returns the selected lines if the browser's selection lacks some of their text. */
  function incompleteLines() {
    const codeView = view()
    const isShown = !props.enableLineSelection || equalSelectedLines(partlyDrawnLines, lastSelection)
    const rows = partlyDrawnLines && isShown && codeView && rowsOfRange(partlyDrawnLines, codeView.rowIndex)
    return rows ? linesIn(codeView, Math.min(rows.start, rows.end), Math.max(rows.start, rows.end)) : undefined
  }

  /** Without a selection of the browser at this line, its context menu would not offer to copy the selected text. */
  function restoreSelection(line: LinePlace) {
    const codeView = view()
    const root = codeView?.root()
    const wholeLines = incompleteLines()?.map(({ text, ...place }) => ({ ...place, start: 0, end: text.length }))
    const pieces = wholeLines ?? selectedText?.pieces ?? []
    const isSelected = pieces.some((piece) => codeView?.rowIndex(piece) === codeView?.rowIndex(line))
    const isKept = !props.enableLineSelection && getSelection()?.toString()
    if (root && isSelected && !isKept) selectText(root, pieces)
  }

  function readTextToEdge(selected: StaticRange) {
    const codeView = view()
    return codeView && textToEdge(codeView, selected, anchor)
  }

  /** Returns undefined if the browser copies the selected text completely. */
  function textToCopy() {
    const root = view()?.root()
    const selection = getSelection()
    const [selected] = (root && selection?.getComposedRanges({ shadowRoots: [root] })) ?? []
    if (root && selected && !selected.collapsed) {
      const hasStart = root.contains(selected.startContainer)
      // It continues outside of the view.
      if (hasStart !== root.contains(selected.endContainer)) return undefined
      const text = hasStart ? readTextToEdge(selected) : undefined
      if (text !== undefined) return text
    }
    const lines = incompleteLines()
    if (lines) return textOfLines(lines)
    const isComplete = !props.enableLineSelection && selection?.toString() === selectedText?.text
    return isComplete ? undefined : selectedText?.text
  }

  /** Copies selected text that is only partly in the DOM, or is no longer the browser's selection. */
  function onCopy(event: ClipboardEvent) {
    const field = event.target
    const text = textToCopy()
    const isTextField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement
    if (text === undefined || (isTextField && field.selectionStart !== field.selectionEnd)) return
    event.preventDefault()
    event.stopPropagation()
    event.clipboardData?.setData("text/plain", text)
  }

  function selectAll(range: SelectedLineRange) {
    const code = view()?.root()?.querySelector("pre")
    // The browser's own selection of the whole element remains when rows are replaced.
    if (!props.enableLineSelection && code) return getSelection()?.selectAllChildren(code)
    getSelection()?.removeAllRanges()
    changeSelection(range)
    partlyDrawnLines = lastSelection
  }

  const lineKeys = createLineKeys(view, {
    isEnabled: () => props.enableLineSelection === true,
    current: () => lastSelection,
    select: changeSelection,
    selectAll,
    end: (range) => props.onLineSelectionEnd?.(range)
  })

  function onKeyDown(event: KeyboardEvent) {
    // These keys change the browser's selection.
    const extendsText = event.shiftKey && /^(Arrow|Page|Home|End)/.test(event.key)
    if (extendsText && !props.enableLineSelection) followText("keyup")
    else lineKeys(event)
  }

  createEffect(() => {
    // Copied, as the library keeps the object and a store changes its own in place.
    const range = props.selectedLines && { ...props.selectedLines }
    if (range !== undefined) untrack(() => apply(range))
  })

  return {
    onPointerDown,
    onCopy,
    readTextToEdge,
    onKeyDown,
    reapply: () => apply(lastSelection),
    markText,
    callbacks: {
      onLineSelectionStart: changeSelection,
      onLineSelectionChange(range: Selected) {
        numberDragMoved = true
        changeSelection(range)
      },
      onLineSelectionEnd: endNumberDrag
    }
  }
}

/**
 * Returns the lines of the selected text, or undefined if it is empty or reaches beyond the view. `isCut`: a row that
 * scrolled far away was removed, so the DOM has only the text of the remaining rows.
 */
function readShadowLineSelection({ root: rootOf, rowIndex }: CodeView, anchor: LinePlace | undefined) {
  const root = rootOf()
  const text = root && getSelection()?.getComposedRanges({ shadowRoots: [root] })[0]
  if (!text || text.collapsed || !root.contains(text.startContainer) || !root.contains(text.endContainer))
    return undefined
  const row = (line: LinePlace) => rowIndex(line) ?? 0
  const ends = [text.startContainer, text.endContainer].flatMap((node) => lineOfNode(node) ?? [])
  const [from, to] = ends
  if (!from) return undefined
  const isCut =
    anchor && (!to || row(anchor) < Math.min(row(from), row(to)) || row(anchor) > Math.max(row(from), row(to)))
  if (!isCut) return to && { from, to, isCut: false }
  const ordered = [...ends, anchor].toSorted((one, other) => row(one) - row(other))
  return { from: ordered[0]!, to: ordered.at(-1)!, isCut: true }
}

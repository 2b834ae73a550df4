// Selecting lines: the code view follows drags over the line numbers, and a selection of text becomes one of lines here.

import { type Accessor, createEffect, onCleanup, untrack } from "solid-js"
import { equalSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"
import { lineOfNode } from "../code/rows.ts"
import type { CodeView } from "../code/view.ts"
import type { FileProps } from "../props.ts"
import { createLineKeys } from "./keys.ts"
import { fixDiffSelection, isSingleLine, rangeBetween } from "./range.ts"

type Selected = SelectedLineRange | null

export function createLineSelection(props: FileProps, view: Accessor<CodeView | undefined>) {
  /** Kept for a view that is not drawn yet, or is drawn anew. */
  let lastSelection: Selected = null
  let numberDragMoved = false
  let textDrag: AbortController | undefined
  let frame = 0
  onCleanup(() => {
    textDrag?.abort()
    cancelAnimationFrame(frame)
  })

  function normalize(range: Selected) {
    const drawn = view()
    return range && drawn?.isDiff && drawn.isReady() ? fixDiffSelection(range, drawn.rowIndex) : range
  }

  function apply(range: Selected) {
    lastSelection = normalize(range)
    if (view()?.isReady()) view()?.select(lastSelection)
  }

  function report(range: Selected) {
    lastSelection = normalize(range)
    props.onLineSelected?.(lastSelection)
  }

  function endNumberDrag(range: Selected) {
    const [selected, moved] = [normalize(range), numberDragMoved]
    numberDragMoved = false
    // A click on the one selected line clears it, and only the end tells of that.
    if (!selected && lastSelection) report(null)
    lastSelection = selected
    props.onLineSelectionEnd?.(selected)
    if (moved && selected && !isSingleLine(selected))
      frame = requestAnimationFrame(() => props.onLineNumberSelectionEnd?.(selected))
  }

  function onPointerDown(event: PointerEvent) {
    const target = event.composedPath()[0]
    if (!props.enableLineSelection || event.button !== 0 || !(target instanceof Node) || !lineOfNode(target)) return
    textDrag?.abort()
    const { signal } = (textDrag = new AbortController())
    document.addEventListener("selectionchange", followText, { signal })
    window.addEventListener("pointerup", endTextDrag, { signal })
    window.addEventListener("pointercancel", endTextDrag, { signal })
  }

  function followText() {
    const drawn = view()
    const range = drawn && readShadowLineSelection(drawn)
    if (range && !equalSelectedLines(range, lastSelection)) {
      apply(range)
      props.onLineSelected?.(lastSelection)
    }
    return range
  }

  function endTextDrag() {
    textDrag?.abort()
    if (followText()) props.onLineSelectionEnd?.(lastSelection)
  }

  createEffect(() => {
    // A copy: the library keeps what it is given, and a store's record changes in place.
    const range = props.selectedLines && { ...props.selectedLines }
    if (range !== undefined) untrack(() => apply(range))
  })

  return {
    onPointerDown,
    onKeyDown: createLineKeys(view, {
      current: () => lastSelection,
      select: report,
      end: (range) => props.onLineSelectionEnd?.(range)
    }),
    reapply: () => apply(lastSelection),
    callbacks: {
      onLineSelectionStart: report,
      onLineSelectionChange(range: Selected) {
        numberDragMoved = true
        report(range)
      },
      onLineSelectionEnd: endNumberDrag
    }
  }
}

/** Nothing for an empty selection, or one that leaves the view. */
function readShadowLineSelection(view: CodeView) {
  const root = view.root()
  const text = root && getSelection()?.getComposedRanges({ shadowRoots: [root] })[0]
  if (!text || text.collapsed || !root.contains(text.startContainer) || !root.contains(text.endContainer))
    return undefined
  const [from, to] = [lineOfNode(text.startContainer), lineOfNode(text.endContainer)]
  if (!from || !to) return undefined
  return view.isDiff ? rangeBetween(from, to) : { start: from.lineNumber, end: to.lineNumber }
}

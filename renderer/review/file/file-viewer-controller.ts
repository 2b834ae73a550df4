// Keeps the code view in step with the props, and the selection, the marks and the find in step with the view.

import { createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { scrollParent } from "#renderer/kit/scroll/parent.ts"
import { createContent } from "#renderer/review/file/code/code-content.ts"
import { type CodeView, createCodeView } from "#renderer/review/file/code/code-view.ts"
import { useCodeViewTexts } from "#renderer/review/file/code/setup.ts"
import { createFileFind } from "#renderer/review/file/find/find.ts"
import type { FileProps } from "#renderer/review/file/props.ts"
import { markCommentedLines } from "#renderer/review/file/selection/marks.ts"
import { createLineSelection } from "#renderer/review/file/selection/selection.ts"

type ViewerElements = Record<"wrapper" | "container" | "overlay", () => HTMLElement>

export function createViewer(props: FileProps, elements: ViewerElements) {
  useCodeViewTexts()
  const { t } = useI18n()
  const content = createContent(props)
  const [view, setView] = createSignal<CodeView>()
  const selection = createLineSelection(props, view)
  const find = createFileFind(elements, view)
  const settings = createMemo(
    () => ({
      mode: props.mode,
      diffStyle: props.diffStyle ?? "unified",
      hunkSeparators: props.hunkSeparators ?? "line-info-basic",
      // The library throws when it is to unfold lines that it doesn't have.
      expandUnchanged: Boolean(props.expandUnchanged && !props.fileDiff?.isPartial),
      virtualize: props.virtualize ?? true,
      enableLineSelection: props.enableLineSelection ?? false,
      enableGutterUtility: props.enableGutterUtility ?? false
    }),
    undefined,
    { equals: (a, b) => JSON.stringify(a) === JSON.stringify(b) }
  )
  // One empty list is like another, and costs no redraw.
  const annotations = createMemo(() => (props.annotations?.length ? [...props.annotations] : undefined))
  let awaitsLines = false
  let frame = 0
  let release: (() => void) | undefined
  onCleanup(() => cancelAnimationFrame(frame))

  /** Also whenever scrolling or the highlighter has replaced rows. */
  function onRows() {
    const drawn = view()
    if (!drawn) return
    markCommentedLines(drawn, props.commentedLines ?? [])
    find.refresh()
    // The library leaves these without a name.
    for (const button of drawn.root()?.querySelectorAll("[data-expand-button]") ?? [])
      button.ariaLabel = t("ui.file.expandUnchanged")
    if (!awaitsLines || !drawn.isReady()) return
    awaitsLines = false
    // One frame for the rows to be measured.
    frame = requestAnimationFrame(() => (frame = requestAnimationFrame(onReady)))
  }

  function onReady() {
    release?.()
    release = undefined
    selection.reapply()
    find.refresh({ reset: true })
    props.onRendered?.()
    // A comment must not hide in a fold.
    for (const line of annotations() ?? []) view()?.unfold(line)
    showWantedLine()
  }

  function showWantedLine() {
    const [drawn, line] = [view(), props.wantedLine]
    if (!drawn?.isReady() || !line) return
    drawn.unfold(line)
    drawn.reach(line, () => props.onLineReached?.())
  }

  createEffect(
    on(settings, (settings) => {
      const next = createCodeView(elements.container(), {
        ...settings,
        ...selection.callbacks,
        renderAnnotation: (annotation) => props.renderAnnotation?.(annotation),
        renderGutterUtility: (hoveredLine) => props.renderGutterUtility?.(hoveredLine),
        onRows: () => untrack(onRows)
      })
      setView(next)
      onCleanup(() => {
        release ??= preserve(elements)
        next.dispose()
      })
    })
  )

  createEffect(
    on([view, content, annotations], ([drawn, shown, annotations], before) => {
      if (drawn !== before?.[0] || shown !== before?.[1]) {
        cancelAnimationFrame(frame)
        awaitsLines = true
      }
      drawn?.draw(shown, annotations ?? [])
      selection.reapply()
    })
  )

  createEffect(() => {
    const drawn = view()
    if (drawn) markCommentedLines(drawn, props.commentedLines ?? [])
  })

  createEffect(on(() => props.wantedLine, showWantedLine, { defer: true }))

  createEffect(() => {
    const search = props.search
    search?.register({ focus: find.focus })
    onCleanup(() => search?.register(null))
  })

  return { find, selection }
}

/** Holds the viewer's height and place while its view is made anew. Answers the function that lets go. */
function preserve({ wrapper, container }: ViewerElements) {
  const [scroller, height] = [scrollParent(wrapper()), container().getBoundingClientRect().height]
  if (!scroller || height === 0) return undefined
  container().style.minHeight = `${Math.ceil(height)}px`
  return () => {
    const top = wrapper().getBoundingClientRect().top
    container().style.minHeight = ""
    scroller.scrollTop += wrapper().getBoundingClientRect().top - top
  }
}

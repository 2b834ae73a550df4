// Keeps the code view in sync with the props, and the selection, marks and search in sync with the view.

import { createEffect, createMemo, createSignal, on, onCleanup, onMount, untrack } from "solid-js"
import { provideText } from "#renderer/content/copy.ts"
import { createContent } from "#renderer/content/file/code/code-content.ts"
import { indexOfRow } from "#renderer/content/file/code/code-rows.ts"
import { type CodeView, createCodeView } from "#renderer/content/file/code/code-view.ts"
import { useCodeViewTexts } from "#renderer/content/file/code/setup.ts"
import { createFileFind } from "#renderer/content/file/find/find.ts"
import type { FileProps } from "#renderer/content/file/props.ts"
import { rowsOfRange } from "#renderer/content/file/selection/range.ts"
import { createLineSelection } from "#renderer/content/file/selection/selection.ts"
import { scrollParent } from "#renderer/kit/scroll/parent.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

/**
 * Functions instead of elements, because createViewer itself calls them only in effects, cleanups
 * and onMount.
 */
type ViewerElements = Record<"wrapper" | "container" | "overlay", () => HTMLElement>

/**
 * New settings replace the whole view, while new content or annotations only redraw the current
 * one. After either draw the view reports through onRows, which leads to onReady once per view or
 * content.
 */
export function createViewer(props: FileProps, elements: ViewerElements) {
  useCodeViewTexts()
  const { t } = useLanguage()
  const content = createContent(props)
  const [view, setView] = createSignal<CodeView>()
  const selection = createLineSelection(props, view)
  const find = createFileFind(elements, view)
  // Each run builds a new object, so it is compared by its JSON. Otherwise a changed prop with the
  // same resulting settings would dispose the view and build another.
  const settings = createMemo(
    () => ({
      mode: props.mode,
      diffStyle: props.diffStyle ?? "unified",
      hunkSeparators: props.hunkSeparators ?? "line-info-basic",
      // The library throws if it is asked to expand lines that a partial diff doesn't have.
      expandUnchanged: Boolean(props.expandUnchanged && !props.fileDiff?.isPartial),
      virtualize: props.virtualize ?? true,
      enableLineSelection: props.enableLineSelection ?? false,
      enableGutterUtility: props.enableGutterUtility ?? false
    }),
    undefined,
    { equals: (a, b) => JSON.stringify(a) === JSON.stringify(b) }
  )
  // Treats all empty lists as equal, to avoid redraws.
  const annotations = createMemo(() => (props.annotations?.length ? [...props.annotations] : undefined))
  // Set when a new view or new content is drawn and cleared by the first report of finished lines,
  // so later reports caused by scrolling don't run onReady again.
  let awaitsLines = false
  // Holds whichever of the two nested frames is pending, so a single cancel stops the chain at
  // either stage.
  let frame = 0
  let endPreserving: (() => void) | undefined
  onCleanup(() => cancelAnimationFrame(frame))

  /** Also runs whenever scrolling or the highlighter has replaced rows. */
  function onRows() {
    const codeView = view()
    if (!codeView) return
    markCommentedLines(codeView, props.commentedLines ?? [])
    find.refresh()
    selection.markText()
    // The library gives these buttons no accessible name.
    for (const button of codeView.root()?.querySelectorAll("[data-expand-button]") ?? [])
      button.ariaLabel = t("ui.file.expandUnchanged")
    // Rows can be reported before any line exists. The flag then stays set, and a later report
    // continues from here.
    if (!awaitsLines || !codeView.isReady()) return
    awaitsLines = false
    // Waits one frame until the rows are measured.
    frame = requestAnimationFrame(() => (frame = requestAnimationFrame(onReady)))
  }

  function onReady() {
    // The kept height is released first, so that the scrolling below works with the real layout.
    endPreserving?.()
    endPreserving = undefined
    selection.reapply()
    find.refresh({ reset: true })
    props.onRendered?.()
    // Expands the folded lines that contain a comment.
    for (const line of annotations() ?? []) view()?.unfold(line)
    showWantedLine()
  }

  // Does nothing until the lines are drawn. A line that is wanted earlier isn't lost, because
  // onReady calls this again.
  function showWantedLine() {
    const codeView = view()
    const line = props.wantedLine
    if (!codeView?.isReady() || !line) return
    codeView.unfold(line)
    codeView.scrollToLine(line, () => props.onLineReached?.())
  }

  createEffect(
    on(settings, (settings) => {
      const next = createCodeView(elements.container(), {
        ...settings,
        ...selection.callbacks,
        // These read the props when called, so a new callback takes effect without a new view.
        renderAnnotation: (annotation) => props.renderAnnotation?.(annotation),
        renderGutterUtility: (hoveredLine) => props.renderGutterUtility?.(hoveredLine),
        // Rows may be reported while some computation runs. Without untrack, that computation
        // would subscribe to the signals read in onRows.
        onRows: () => untrack(onRows)
      })
      setView(next)
      onCleanup(() => {
        // Measured before dispose, which removes the rows and their height. If settings change
        // twice before lines are ready, the first measurement is kept.
        endPreserving ??= preserveScroll(elements)
        next.dispose()
      })
    })
  )

  createEffect(
    on([view, content, annotations], ([codeView, shownContent, annotations], before) => {
      const [previousView, previousContent] = before ?? []
      // Changed annotations alone don't count as a new rendering, so they cause no onRendered.
      // Cancelling the frame keeps an onReady meant for the old content from running on the new.
      if (codeView !== previousView || shownContent !== previousContent) {
        cancelAnimationFrame(frame)
        awaitsLines = true
      }
      codeView?.draw(shownContent, annotations ?? [])
      selection.reapply()
    })
  )

  // Covers a change of the commented lines while the rows stay as they are; onRows covers newly
  // drawn rows.
  createEffect(() => {
    const codeView = view()
    if (codeView) markCommentedLines(codeView, props.commentedLines ?? [])
  })

  // Deferred, since onReady handles the line that is wanted from the start.
  createEffect(on(() => props.wantedLine, showWantedLine, { defer: true }))

  onMount(() => provideText(elements.wrapper(), selection.readTextToEdge))

  createEffect(() => {
    const search = props.search
    search?.register({ focus: find.focus })
    onCleanup(() => search?.register(null))
  })

  return { find, selection }
}

/** Keeps the viewer's height and scroll position while its view is replaced. Returns the function that ends this. */
function preserveScroll({ wrapper, container }: ViewerElements) {
  const scroller = scrollParent(wrapper())
  const height = container().getBoundingClientRect().height
  if (!scroller || height === 0) return undefined
  container().style.minHeight = `${Math.ceil(height)}px`
  return () => {
    // Clearing the minimum height can move the wrapper, and the difference is scrolled away. If
    // its top goes from -400 to -340, scrollTop grows by 60 and the top is at -400 again.
    const top = wrapper().getBoundingClientRect().top
    container().style.minHeight = ""
    scroller.scrollTop += wrapper().getBoundingClientRect().top - top
  }
}

const MARK = "data-comment-selected"

/** Marks the drawn rows of commented lines, with their numbers and the annotations below them. */
function markCommentedLines(view: CodeView, ranges: readonly SelectedLineRange[]) {
  const root = view.root()
  const spans = ranges.flatMap((range) => rowsOfRange(range, view.rowIndex) ?? [])
  // Old marks go before the early return, so an empty list clears them all.
  for (const marked of root?.querySelectorAll(`[${MARK}]`) ?? []) marked.removeAttribute(MARK)
  if (!root || spans.length === 0) return
  for (const row of root.querySelectorAll<HTMLElement>("[data-line-index]")) {
    const index = indexOfRow(row, view.split)
    // A span may run backwards, hence the minimum and maximum. A row without a readable index
    // gives NaN, which lies in no span.
    if (!spans.some(({ start, end }) => index >= Math.min(start, end) && index <= Math.max(start, end))) continue
    row.setAttribute(MARK, "")
    const below = row.nextElementSibling
    if (below?.matches('[data-line-annotation], [data-gutter-buffer="annotation"]')) below.setAttribute(MARK, "")
  }
}

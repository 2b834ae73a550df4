// The content of a LaTeX tab: the toolbar, source and PDF, and the project's files.

import { createSignal, onCleanup, onMount, Show } from "solid-js"
import { ZoomStepper } from "#renderer/content/artifact/zoom.tsx"
import { registerFind } from "#renderer/content/file/find/registry.ts"
import { createElementSize } from "#renderer/kit/element-size.ts"
import { claimFocus } from "#renderer/kit/late-focus.ts"
import { ResizablePanels } from "#renderer/kit/panel/resize/panels.tsx"
import { SidebarEdgeButton } from "#renderer/kit/panel/sidebar/edge.tsx"
import { type CanvasProps, createCanvas } from "#renderer/latex/canvas/canvas-controller.ts"
import { PreviewPane } from "#renderer/latex/canvas/preview-pane.tsx"
import { SourcePane } from "#renderer/latex/canvas/source-pane.tsx"
import { LatexNotice } from "#renderer/latex/notice.tsx"
import { ZOOM } from "#renderer/latex/pdf/pdf-controller.ts"
import { LatexReviewBar } from "#renderer/latex/review/bar.tsx"
import { LatexSidebar } from "#renderer/latex/sidebar/sidebar.tsx"
import { LatexConflictNotice, LatexSourceDialogs } from "#renderer/latex/source/dialogs.tsx"
import { LatexToolbar } from "#renderer/latex/toolbar/toolbar.tsx"
import { latexSplit } from "#renderer/latex/toolbar/view/split.ts"
import { LatexViewSwitch } from "#renderer/latex/toolbar/view/switch.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createImmersiveAnchor } from "#renderer/prompt/editor/slots.ts"
import "./canvas.css"

/** Stands before the PDF in the document, so of both it is found first. */
const PDF_ERROR_SELECTOR = '[data-component="latex-pdf-errors"] [data-slot="error"] button'
/** Selects the PDF, or the first button of the compile failure that covers it. */
const PREVIEW_SELECTOR =
  '[data-slot="pdf-layer"]:not([inert]) [data-slot="pdf-scroller"], [data-component="latex-compile-failure"] button'
const LEAVE_TRASH_SELECTOR = '[data-component="latex-sidebar"] header button'
const HIDE_FILES_SELECTOR = '[data-component="latex-sidebar"] header > :last-child button'
/** If the tab is lower than this, half of it would show only a strip of the PDF. */
const HEIGHT_FOR_BOTH = 400
const COMMANDS_SELECTOR = [".qv-latex-toolbar", '[data-component="latex-view-switch"]', '[data-slot="pane-empty"]']
  .map((bar) => `${bar} button:not([aria-haspopup])`)
  .join()
const PANES = { source: "first", preview: "second", split: "split" } as const

export function LatexCanvasContent(props: CanvasProps) {
  const { t } = useLanguage()
  const { size, observe } = createElementSize()
  const canvas = createCanvas(props, () => size().width)
  const { controller, review } = canvas
  const { state, setState } = controller
  const [element, setElement] = createSignal<HTMLElement>()
  const anchor = createImmersiveAnchor(
    "latex",
    () => state.projectID,
    () => props.active && state.project !== undefined
  )
  let expandButton: HTMLButtonElement | undefined

  // The editor has its own search, but its shortcut works only while the editor has the focus.
  const find = { element: () => element()!, isOpen: () => false, open: canvas.find, close() {}, next() {} }
  onMount(() => onCleanup(registerFind(find)))

  /** Moves the focus into the list, because the button disappears, or the list covers the text that had the focus. */
  function openFiles() {
    canvas.files.show(true)
    focusOn(HIDE_FILES_SELECTOR)
  }

  function toggleFiles() {
    if (canvas.files.isOpen()) canvas.files.show(false)
    else if (canvas.files.coversText()) openFiles()
    else canvas.files.show(true)
  }

  function closeFiles() {
    canvas.files.show(false)
    queueMicrotask(() => expandButton?.focus())
  }

  async function selectFile(path: string) {
    const coversText = canvas.files.coversText()
    const mayFocus = claimFocus()
    if (coversText) closeFiles()
    await canvas.showFile(path)
    // The file list has closed, so the focus goes to the text.
    if (coversText && mayFocus()) canvas.editor()?.focus()
  }

  /** `preventScroll` keeps the text above a failure's first button visible. */
  const focusOn = (selector: string) => element()?.querySelector<HTMLElement>(selector)?.focus({ preventScroll: true })

  function focusPane() {
    if (state.mode === "preview") focusOn(PREVIEW_SELECTOR)
    else canvas.editor()?.focus()
  }

  let focusedBefore: Element | null = null

  function keepFocus(event: MouseEvent) {
    if (!isCommand(event.target)) return
    event.preventDefault()
    focusedBefore = document.activeElement
  }

  /** After a click on a command, the user writes on. Some commands move the focus themselves. */
  function returnToText({ target }: MouseEvent) {
    if (isCommand(target) && document.activeElement === focusedBefore) focusPane()
    focusedBefore = null
  }

  /** Moves the focus to the errors above the PDF, or else to the PDF, because the button for this disappears. */
  function showPreview() {
    setState({ mode: size().height < HEIGHT_FOR_BOTH ? "preview" : "split" })
    focusOn(`${PDF_ERROR_SELECTOR}, ${PREVIEW_SELECTOR}`)
  }

  function openTrash() {
    canvas.openTrash()
    focusOn(LEAVE_TRASH_SELECTOR)
  }

  return (
    <div
      ref={(root) => {
        setElement(root)
        observe(root)
      }}
      data-component="latex-canvas"
      onMouseDown={keepFocus}
      onClick={returnToText}
    >
      <LatexToolbar
        controller={controller}
        bridge={props.bridge}
        active={props.active}
        locked={canvas.isLocked()}
        filesOpen={canvas.files.isOpen()}
        toggleFiles={toggleFiles}
        find={canvas.editor() && canvas.find}
        openTrash={openTrash}
        showPreview={showPreview}
        onBackHome={props.onBackHome}
        manuscriptReview={props.manuscriptReview}
      />
      <div data-slot="canvas-row">
        <div data-slot="canvas-main" onFocusIn={() => canvas.files.coversText() && canvas.files.show(false)}>
          <LatexConflictNotice controller={controller} />
          <Show when={controller.textProblem()}>
            {(problem) => <LatexNotice tone="error">{problem()}</LatexNotice>}
          </Show>
          <Show when={state.isPdfOutdated}>
            <LatexNotice tone="error" onDismiss={() => setState({ isPdfOutdated: false })}>
              {t("quorvel.latex.pdfOutdated")}
            </LatexNotice>
          </Show>
          <Show when={state.error}>
            <LatexNotice tone="error" onDismiss={() => setState({ error: "" })}>
              {state.error}
            </LatexNotice>
          </Show>
          <Show when={controller.compilation.job().isCancelRefused}>
            <LatexNotice tone="error">{t("quorvel.compile.cancel")}</LatexNotice>
          </Show>
          <div ref={anchor} data-slot="canvas-panes">
            <LatexViewSwitch
              mode={state.mode}
              onModeChange={(mode) => setState({ mode })}
              splitLayout={latexSplit.layout()}
              onSplitLayoutChange={latexSplit.setLayout}
              forwardDisabled={!canvas.editor() || !canvas.showsOpenText() || !state.isPdfKnown}
              onForwardSearch={canvas.showCursorInPdf}
            >
              <Show when={canvas.showsPdf() && canvas.pdfZoom()}>
                {(zoom) => (
                  <ZoomStepper
                    percent={Math.round(zoom().percent())}
                    min={ZOOM.min}
                    max={ZOOM.max}
                    onChange={zoom().change}
                  />
                )}
              </Show>
            </LatexViewSwitch>
            <ResizablePanels
              role="region"
              aria-label={t(`quorvel.latex.${state.mode}`)}
              mode={PANES[state.mode]}
              ratio={latexSplit.ratio()}
              onRatioChange={latexSplit.setRatio}
              direction={latexSplit.layout()}
              responsiveElement={element()}
              label={t("quorvel.latex.resizeSplit")}
            >
              <SourcePane canvas={canvas} active={props.active} />
              <PreviewPane canvas={canvas} revision={props.revision} active={props.active} />
            </ResizablePanels>
            {/* Covers both panes, because messages such as "compile first" appear while only the source is visible. */}
            <p data-slot="jump-status" role="status">
              {canvas.jumps.status()}
            </p>
          </div>
          <LatexReviewBar review={review} onNoButtonLeft={focusPane} />
        </div>
        <Show
          when={canvas.files.isOpen()}
          fallback={
            <SidebarEdgeButton
              ref={expandButton}
              side="right"
              label={t("quorvel.writing.expandFiles")}
              aria-expanded={false}
              onClick={openFiles}
            />
          }
        >
          <LatexSidebar
            controller={controller}
            locked={canvas.isProjectLocked()}
            proposals={review.actions()}
            onSelect={selectFile}
            onClose={closeFiles}
          />
        </Show>
      </div>
      <LatexSourceDialogs controller={controller} />
    </div>
  )
}

const isCommand = (target: EventTarget | null) =>
  target instanceof Element && target.closest(COMMANDS_SELECTOR) !== null

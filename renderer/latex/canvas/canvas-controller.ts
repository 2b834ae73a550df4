// Joins the parts of a LaTeX tab: the project, the agent's proposals, the jumps, and what is handed to the composer.

import { type Accessor, createComputed, createMemo, createSignal, on, untrack } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createFileList } from "#renderer/latex/canvas/canvas-files.ts"
import { createJumps } from "#renderer/latex/canvas/jumps.ts"
import type { LatexEditorCommands, LatexSourceSelection } from "#renderer/latex/editor/props.ts"
import type { PdfZoom } from "#renderer/latex/pdf/pdf-controller.ts"
import { createLatexReview } from "#renderer/latex/review/latex-review-controller.ts"
import type { LatexTabProps } from "#renderer/latex/source/props.ts"
import { createLatexState } from "#renderer/latex/source/source-controller.ts"
import type { ManuscriptReviewWindow } from "#renderer/latex/toolbar/toolbar.tsx"
import { sendRequest } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"

export interface CanvasProps extends LatexTabProps {
  /** Of the conversation that the tab belongs to. Nothing for a draft. */
  sessionID: string | undefined
  manuscriptReview?: ManuscriptReviewWindow
}

export type Canvas = ReturnType<typeof createCanvas>

export function createCanvas(props: CanvasProps, tabWidth: Accessor<number>) {
  const { t } = useLanguage()
  const platform = usePlatform()
  const controller = createLatexState(props)
  const { state, setState, compilation } = controller
  const review = createLatexReview(props, controller)
  const jumps = createJumps(
    untrack(() => props.bridge.latex),
    controller
  )
  const [editor, setEditor] = createSignal<LatexEditorCommands>()
  const [pdfZoom, setPdfZoom] = createSignal<PdfZoom>()
  const files = createFileList(tabWidth, () => state.mode === "split")

  const isDeciding = () => props.reviewing || review.state.busy
  const isProjectLocked = () => props.deleting || isDeciding()
  const isInReview = () => review.state.busy || review.preview() !== undefined
  const isLocked = () => isProjectLocked() || isInReview()
  createComputed(() => compilation.setLocked(isInReview()))

  const fileKey = createMemo(() => {
    const fileID = state.files.find(({ path }) => path === state.path)?.id
    // What two windows took back would come back twice, so each has only its own undo history.
    const windowID = platform.platform === "desktop" ? platform.windowID : ""
    return fileID && JSON.stringify([windowID, props.backend, props.accountID, fileID])
  })

  /** The service merges what is typed into a shared text during a decision. */
  const mustRest = () => isDeciding() && !controller.sharedText()
  const canEdit = () => controller.editable() && !props.deleting && !review.preview() && !mustRest()
  const showsOpenText = () => state.version > 0 && !state.loading && !state.asset && !review.preview()
  const showsPdf = () => state.mode !== "source" && state.pdf !== "" && !compilation.job().failure
  const canLocate = () => !isInReview() && !state.loading && !state.composing
  const canRequestFix = () => controller.writable() && !isLocked() && canLocate() && props.active

  function edit(text: string) {
    if (!canEdit()) return
    controller.edit(text)
    compilation.edited()
  }

  function find() {
    if (state.mode === "preview") setState({ mode: "split" })
    editor()?.find()
  }

  function showCursorInPdf() {
    const line = editor()?.line()
    if (line) void jumps.toPdf(line)
  }

  /** Choosing a file means to see it, also where a proposed file or the PDF alone stood. */
  async function showFile(path: string) {
    if (isProjectLocked()) return
    review.leavePreview()
    if (state.mode === "preview") setState({ mode: "split" })
    await controller.openFile(path)
  }

  function openTrash() {
    files.show(true)
    setState({ trashOpen: true })
    void controller.loadTrash(false, false)
  }

  function quote(selection: LatexSourceSelection) {
    const { projectID, path, version } = state
    const projectTitle = props.projectTitle || state.project?.title || "LaTeX"
    const whole = { ...selection, projectID, projectTitle, path, version }
    return Boolean(sendRequest("quorvel:latex-selection", { selection: whole }))
  }

  // The composer may take a request late. By then it must still be about the failure on screen.
  const fixRequests = createFreshness()
  const fixOccasion = createMemo(() => [props.selectionScope, props.active, compilation.job().generation].join())
  createComputed(on(fixOccasion, fixRequests.invalidate))

  /** True once the agent has been asked to repair the failed compilation. */
  async function requestFix() {
    const { lastID: jobID, message, log, errors } = compilation.job()
    const isFresh = fixRequests.hold()
    const isSameFailure = () => compilation.job().lastID === jobID && compilation.job().failure === "compile"
    const isSent = await sendRequest("quorvel:latex-compile-fix", {
      sessionID: props.sessionID,
      action: t("quorvel.compile.fixRequest"),
      projectID: state.projectID,
      projectTitle: state.project?.title || props.projectTitle,
      path: state.path,
      engine: state.project?.engine,
      jobID,
      message,
      log,
      errors,
      isCurrent: () => isFresh() && canRequestFix() && isSameFailure()
    })
    return isSent ?? false
  }

  return {
    controller,
    review,
    jumps,
    editor,
    setEditor,
    pdfZoom,
    setPdfZoom,
    showsPdf,
    files,
    fileKey,
    isProjectLocked,
    isLocked,
    canEdit,
    showsOpenText,
    canLocate,
    canRequestFix,
    edit,
    find,
    showCursorInPdf,
    showFile,
    openTrash,
    quote,
    requestFix
  }
}

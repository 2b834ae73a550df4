// Connects the parts of a LaTeX tab: the project, the agent's proposals, jumps, and requests to the message box.

import { type Accessor, createComputed, createMemo, createSignal, on, untrack } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createJumps } from "#renderer/latex/canvas/jumps.ts"
import { hasCompileErrors } from "#renderer/latex/compile/job.ts"
import type { LatexEditorCommands, LatexSourceSelection } from "#renderer/latex/editor/props.ts"
import type { PdfZoom } from "#renderer/latex/pdf/pdf-controller.ts"
import { createLatexReview } from "#renderer/latex/review/latex-review-controller.ts"
import type { LatexTabProps } from "#renderer/latex/source/props.ts"
import { createLatexState } from "#renderer/latex/source/source-controller.ts"
import type { ManuscriptReviewWindow } from "#renderer/latex/toolbar/toolbar.tsx"
import { sendRequest } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { createStoredSignal } from "#renderer/platform/storage/stored-signal.ts"

export interface CanvasProps extends LatexTabProps {
  /** The conversation that the tab belongs to. Undefined for a draft. */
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
    // Each window has its own undo history: two windows undoing the same change would restore the text twice.
    const windowID = platform.platform === "desktop" ? platform.windowID : ""
    return fileID && JSON.stringify([windowID, props.backend, props.accountID, state.projectID, fileID])
  })

  /** During a decision the service can merge typing only into a shared text. Otherwise the editor is locked. */
  const isLockedByDecision = () => isDeciding() && !controller.sharedText()
  const canEdit = () => controller.editable() && !props.deleting && !review.preview() && !isLockedByDecision()
  const showsOpenText = () => state.version > 0 && !state.loading && !state.asset && !review.preview()
  const showsPdf = () => state.mode !== "source" && state.pdf !== "" && !compilation.job().failure
  const canLocate = () => !isInReview() && !state.loading && !state.composing
  const canRequestFix = () => controller.writable() && !isLocked() && canLocate() && props.active

  function edit(text: string) {
    if (!canEdit()) return
    controller.edit(text)
    compilation.scheduleCompile()
  }

  function find() {
    if (state.mode === "preview") setState({ mode: "split" })
    editor()?.find()
  }

  function showCursorInPdf() {
    const line = editor()?.line()
    if (line) void jumps.showInPdf(line)
  }

  /** Shows the selected file, even if a proposed file or only the PDF was visible. */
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
    const payload = { ...selection, projectID, projectTitle, path, version }
    return Boolean(sendRequest("quorvel:latex-selection", { selection: payload }))
  }

  // The message box may handle a request late. It must then still be about the failure that is shown.
  const fixRequests = createFreshness()
  const failureKey = createMemo(() => [props.selectionScope, props.active, compilation.job().generation].join())
  createComputed(on(failureKey, fixRequests.invalidate))

  /** Returns true if the agent was asked to fix the errors of the last compile. */
  async function requestFix() {
    const { lastID: jobID, message, log, errors, unlocatedErrors } = compilation.job()
    const isFresh = fixRequests.capture()
    const isSameFailure = () => compilation.job().lastID === jobID && hasCompileErrors(compilation.job())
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
      errors: [...errors, ...unlocatedErrors.map((message) => ({ message }))],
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

/** Shared by all tabs. Earlier versions stored 0 and 1. */
const [isFileListClosed, setFileListClosed] = createStoredSignal("quorvel.latex.filesClosed", Boolean)
/** Keep in sync with sidebar.css. */
const NARROW_WIDTH = 520
/** Below this width, the list doesn't fit beside source and PDF. */
const WIDTH_FOR_ALL = 1040

/** Decides whether the file list is open. In a narrow tab it covers the text, and its state is not stored. */
function createFileList(tabWidth: Accessor<number>, isSplit: Accessor<boolean>) {
  const [isOpenOverText, setOpenOverText] = createSignal(false)
  // A hidden tab has the width 0, so the last real width is kept.
  const width = createMemo<number>((before) => tabWidth() || before, Infinity)
  const coversText = createMemo(() => width() <= NARROW_WIDTH)
  createComputed(on(coversText, () => setOpenOverText(false)))

  /** Closes the list to make room for source and PDF, unless the user opens it. The stored preference stays. */
  const isCrowded = createMemo(() => isSplit() && width() < WIDTH_FOR_ALL)
  const [isClosedForRoom, setClosedForRoom] = createSignal(false)
  createComputed(() => setClosedForRoom(isCrowded()))

  function show(open: boolean) {
    if (coversText()) return void setOpenOverText(open)
    setFileListClosed(!open)
    setClosedForRoom(false)
  }

  return {
    coversText,
    isOpen: () => (coversText() ? isOpenOverText() : !isFileListClosed() && !isClosedForRoom()),
    show
  }
}

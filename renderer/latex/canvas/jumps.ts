// Jumps from a point in the PDF to its source line, from a line to its box in the PDF, and from an error to its line.

import { createSignal, onCleanup } from "solid-js"
import type { PdfBox, PdfPoint, SourcePoint } from "#common/latex/records.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { claimFocus } from "#renderer/kit/late-focus.ts"
import { findReference, placeInLog } from "#renderer/latex/canvas/undefined-references.ts"
import type { LatexJump } from "#renderer/latex/editor/props.ts"
import { latexFile } from "#renderer/latex/source/file/record.ts"
import type { LatexBridge } from "#renderer/latex/source/props.ts"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import type { LatexMode, LatexState } from "#renderer/latex/source/source-state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"

const STATUS_MS = 2600

/**
 * The part of the tab that jumps need. `openFile` may resolve without having opened the file, so
 * its result is not used.
 */
interface Tab extends Pick<LatexController, "setState"> {
  state: Pick<LatexState, "projectID" | "files" | "path" | "mode" | "pdf" | "pdfJob">
  openFile(path: string): Promise<unknown>
}

export function createJumps(latex: Pick<LatexBridge["latex"], "read" | "synctex" | "synctexView">, tab: Tab) {
  const { t } = useLanguage()
  const { state } = tab
  const status = createStatusLine()
  // Shared by all directions: only the latest request takes effect.
  const requests = createFreshness()
  // The editor receives this as its `jump`. Each jump is a new object, so a second one to the same
  // line also notifies its readers.
  const [sourceJump, setSourceJump] = createSignal<LatexJump>()
  // `url` is the PDF in which the box was found, and `at` numbers the boxes from 1.
  const [box, setBox] = createSignal<PdfBox & { at: number; url: string }>()
  let boxCount = 0

  // Directories are left out, because a jump needs a file that can be opened.
  const hasFile = (path: string) => state.files.some((file) => file.path === path && !file.directory)
  /** Makes the target pane of a jump visible. */
  const splitFrom = (mode: LatexMode) => state.mode === mode && tab.setState({ mode: "split" })

  /** `job` is the compile job that created the visible PDF. */
  async function showInSource(point: PdfPoint, job: string | undefined) {
    const isWanted = requests.supersede()
    // Claimed before the request and handed on to the jump, so that the claim covers the whole
    // wait and not just its end.
    const mayFocus = claimFocus()
    status.show(t("quorvel.latex.syncLocating"))
    const answer = await latex
      .synctex(state.projectID, point, job)
      .catch(logFailure("find a point of the PDF in the source"))
    if (!isWanted()) return
    // A rejected call has been logged and arrives here without an answer, so it ends in the same
    // message as a refused one.
    if (!answer?.ok) return status.flash(t("quorvel.latex.syncFailed"))
    if (!answer.value) return status.flash(t("quorvel.latex.syncNotFound"))
    const path = answer.value.file
    // This check comes before those for generated files, so a .bbl or .toc that belongs to the
    // project is opened like any other file.
    if (path === state.path || hasFile(path)) return showLine(answer.value, mayFocus)
    if (/\.bbl$/i.test(path)) return status.flash(t("quorvel.latex.syncBbl"))
    if (/\.toc$/i.test(path)) return status.flash(t("quorvel.latex.syncToc"))
    status.flash(t("quorvel.latex.syncMissingFile", { path }))
  }

  async function showLine({ file, line }: SourcePoint, mayFocus = claimFocus()) {
    // Nothing is superseded for an unknown file, so a request that is still running keeps its
    // claim.
    if (file !== state.path && !hasFile(file)) return
    // When another jump calls this, its own claim ends here. That is harmless, because it returns
    // right after the call.
    const isWanted = requests.supersede()
    status.show("")
    splitFrom("preview")
    if (file !== state.path) await tab.openFile(file)
    // If the file was not opened, a stored jump would move the cursor when it is opened later.
    if (isWanted() && state.path === file) setSourceJump({ path: file, line, at: Date.now(), mayFocus })
  }

  /** Shows where the text cites or refers to `key`, which is undefined according to the log. */
  async function showReference(key: string, log: string) {
    const isWanted = requests.supersede()
    const mayFocus = claimFocus()
    status.show(t("quorvel.latex.syncLocating"))
    const place = placeInLog(
      log,
      key,
      state.files.map(({ path }) => path)
    )
    // The files are read one after another, and the first with a match wins. A file that can't be
    // read or isn't text is skipped, so one failure doesn't end the search.
    for (const file of place.documents) {
      const answer = await latex.read(state.projectID, file).catch(logFailure("search a file for a reference"))
      // Checked after each read, so a newer jump also stops the remaining reads.
      if (!isWanted()) return
      const record = answer?.ok ? latexFile(answer.value) : undefined
      const line = record?.kind === "text" && findReference(record.content, key, place.line)
      if (line) return showLine({ file, line }, mayFocus)
    }
    status.flash(t("quorvel.latex.syncNotFound"))
  }

  async function showInPdf(line: number) {
    // Copied before the wait, so the request and the later comparison use the same PDF even if the
    // tab changes meanwhile.
    const { projectID, path: file, pdf: url, pdfJob } = state
    // Returns before the mode changes, so the user stays in the source instead of getting an empty
    // second pane.
    if (!url) return status.flash(t("quorvel.latex.syncPdfNeedCompile"))
    splitFrom("source")
    const isWanted = requests.supersede()
    status.show(t("quorvel.latex.syncPdfLocating"))
    const answer = await latex
      .synctexView(projectID, { file, line }, pdfJob || undefined)
      .catch(logFailure("find a line of the source in the PDF"))
    if (!isWanted()) return
    // A new compilation may have moved the line, so the box is dropped and the progress message
    // cleared without an error.
    if (state.pdf !== url) return status.show("")
    if (!answer?.ok) return status.flash(t("quorvel.latex.syncPdfFailed"))
    if (!answer.value) return status.flash(t("quorvel.latex.syncPdfNotFound"))
    status.show("")
    setBox({ ...answer.value, at: ++boxCount, url })
  }

  return { status: status.text, sourceJump, box, showInSource, showLine, showReference, showInPdf }
}

/**
 * Holds one message and at most one timer. It must be created under a Solid owner, so that the
 * timer is cleared with the tab.
 */
function createStatusLine() {
  const [text, setText] = createSignal("")
  let timer: number | undefined
  onCleanup(() => clearTimeout(timer))

  function show(next: string) {
    // Without this, the timer of an earlier `flash` would erase the message that is set now.
    clearTimeout(timer)
    setText(next)
  }

  function flash(next: string) {
    show(next)
    // Started after `show`, which has just cleared the previous timer, so each flashed message
    // gets its full 2600 ms.
    timer = setTimeout(() => setText(""), STATUS_MS)
  }

  return { text, show, flash }
}

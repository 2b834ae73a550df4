// Reads a tab's project record, its file list and its newest PDF.

import { batch, createSignal, onCleanup } from "solid-js"
import type { DesktopResult } from "#common/bridge/result.ts"
import { createLatestRead } from "#renderer/latex/source/project/latest.ts"
import { MissingProjectError } from "#renderer/latex/source/recovery.tsx"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import { failed } from "#renderer/platform/failed.ts"

export type Project = ReturnType<typeof createProject>

const UNAVAILABLE = "LaTeX project unavailable"
const RETRY_PDF_MS = 500

export function createProject({ state, setState, setFiles, props, isCurrent, t }: TabContext) {
  const { latex } = props.bridge
  const [listings, setListings] = createSignal(0)

  const refreshProject = createLatestRead(
    isCurrent,
    () => latex.project(state.projectID).catch(failed("read a LaTeX project")),
    (answer) => {
      if (!answer?.ok || answer.value.id !== state.projectID) throw refusalOf(answer)
      setState({ project: answer.value })
    }
  )

  const readFiles = createLatestRead(
    isCurrent,
    () => latex.files(state.projectID).catch(failed("list the files of a LaTeX project")),
    (answer) => {
      if (!answer?.ok) throw refusalOf(answer)
      batch(() => {
        setFiles(answer.value)
        setListings((count) => count + 1)
      })
      return state.files
    }
  )

  /** Tells whether there is one. A project that was never compiled has none, which is no failure. */
  const lookForPDF = createLatestRead(
    isCurrent,
    () => latex.pdf(state.projectID).catch(failed("read the PDF of a LaTeX project")),
    (answer) => {
      if (answer?.ok) showPDF(answer.value, answer.job ?? "")
      return Boolean(answer?.ok)
    }
  )

  function showPDF(bytes: Uint8Array<ArrayBuffer>, job: string) {
    if (state.error === t("quorvel.latex.pdfOutdated")) setState({ error: "" })
    // A new address would make the view load the same document again.
    if (job && job === state.pdfJob) return
    const before = state.pdf
    setState({ pdf: URL.createObjectURL(new Blob([bytes], { type: "application/pdf" })), pdfJob: job })
    URL.revokeObjectURL(before)
  }
  onCleanup(() => URL.revokeObjectURL(state.pdf))

  /** After a successful compilation, when the old PDF must not pass for the new one. */
  async function refreshPDF() {
    if ((await lookForPDF()) !== false) return
    await new Promise((resolve) => setTimeout(resolve, RETRY_PDF_MS))
    if (isCurrent() && (await lookForPDF()) === false) setState({ error: t("quorvel.latex.pdfOutdated") })
  }

  /** Rejects when the list can't be read. */
  const refreshFiles = async () => (state.projectID ? readFiles() : undefined)

  return { refreshProject, refreshFiles, listings, lookForPDF, refreshPDF }
}

const refusalOf = (answer: DesktopResult<unknown> | null) =>
  answer?.ok === false && answer.code === "missing" ? new MissingProjectError() : new Error(UNAVAILABLE)

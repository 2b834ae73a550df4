// Loads a tab's project record, its file list and its latest PDF.

import { batch, createSignal, onCleanup } from "solid-js"
import type { DesktopResult } from "#common/bridge/result.ts"
import { MissingProjectError } from "#renderer/latex/source/recovery.tsx"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type Project = ReturnType<typeof createProject>

const UNAVAILABLE = "LaTeX project unavailable"
const RETRY_PDF_MS = 500

export function createProject({ state, setState, setFiles, props, isCurrent }: TabContext) {
  const { latex } = props.bridge
  const [listingCount, setListingCount] = createSignal(0)

  const refreshProject = createLatestRead(
    isCurrent,
    () => latex.project(state.projectID).catch(logFailure("read a LaTeX project")),
    (answer) => {
      if (!answer?.ok || answer.value.id !== state.projectID) throw toError(answer)
      setState({ project: answer.value })
    }
  )

  const readFiles = createLatestRead(
    isCurrent,
    () => latex.files(state.projectID).catch(logFailure("list the files of a LaTeX project")),
    (answer) => {
      if (!answer?.ok) throw toError(answer)
      batch(() => {
        setFiles(answer.value)
        setListingCount((count) => count + 1)
      })
      return state.files
    }
  )

  /** Returns whether there is a PDF. A project that was never compiled has none, which is not an error. */
  const lookForPDF = createLatestRead(
    isCurrent,
    () => latex.pdf(state.projectID).catch(logFailure("read the PDF of a LaTeX project")),
    (answer) => {
      if (answer?.ok) showPDF(answer.value, answer.job ?? "")
      setState({ isPdfKnown: true })
      return Boolean(answer?.ok)
    }
  )

  function showPDF(bytes: Uint8Array<ArrayBuffer>, job: string) {
    setState({ isPdfOutdated: false })
    // A new URL would make the view load the same PDF again.
    if (job && job === state.pdfJob) return
    const previousURL = state.pdf
    setState({ pdf: URL.createObjectURL(new Blob([bytes], { type: "application/pdf" })), pdfJob: job })
    URL.revokeObjectURL(previousURL)
  }
  onCleanup(() => URL.revokeObjectURL(state.pdf))

  /** Called after a successful compile. */
  async function refreshPDF() {
    if ((await lookForPDF()) !== false) return
    await new Promise((resolve) => setTimeout(resolve, RETRY_PDF_MS))
    if (isCurrent() && (await lookForPDF()) === false) setState({ isPdfOutdated: true })
  }

  /** Rejects if the list can't be loaded. */
  const refreshFiles = async () => (state.projectID ? readFiles() : undefined)

  return { refreshProject, refreshFiles, listingCount, lookForPDF, refreshPDF }
}

const toError = (answer: DesktopResult<unknown> | null) =>
  answer?.ok === false && answer.code === "missing" ? new MissingProjectError() : new Error(UNAVAILABLE)

/**
 * Applies only the answer to the latest request. A caller whose request was superseded receives the result of the later
 * one, not a failure. Resolves to undefined when `isCurrent` returns false.
 */
function createLatestRead<Answer, Outcome>(
  isCurrent: () => boolean,
  read: () => Promise<Answer>,
  apply: (answer: Answer) => Outcome
) {
  let latest: Promise<Outcome | undefined>
  return () => {
    const request: typeof latest = read().then((answer) => {
      if (!isCurrent()) return undefined
      return request === latest ? apply(answer) : latest
    })
    return (latest = request)
  }
}

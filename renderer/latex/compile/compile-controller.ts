// Connects a tab to its project's compile jobs: compiles on request and after typing, and loads each new PDF.

import { createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { LOCAL_BACKEND } from "#common/product.ts"
import { windowAccount } from "#renderer/latex/account.ts"
import { emptyLatexCompileJob, hasCompileErrors, type LatexCompileJob, STARTING } from "#renderer/latex/compile/job.ts"
import { type CompileBridge, latexCompileJobs } from "#renderer/latex/compile/jobs.ts"
import { createLatexEditorPreference } from "#renderer/latex/preference.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"

const DEBOUNCE_MS = 2500
/** A compile may take longer than usual on a busy computer. */
const MIN_ENDLESS_MS = 20_000
const NO_JOB = emptyLatexCompileJob()

export interface CompileProps {
  bridge: { latex: CompileBridge }
  backend: string | undefined
  active: boolean
  deleting: boolean
  reviewing: boolean
  /** A job that the agent has started. */
  jobID?: string | undefined
}

/** The part of the tab's source state that compiling needs. */
export interface CompileSource {
  state: Readonly<{
    projectID: string
    path: string
    loading: boolean
    saving: boolean
    composing: boolean
    conflict?: object | undefined
    asset?: object | undefined
  }>
  setState(patch: { job?: string; log?: string; error?: string }): void
  writable(): boolean
  dirty(): boolean
  save(): Promise<boolean>
  refreshPDF(): unknown
}

export type LatexCompileController = ReturnType<typeof createLatexCompileController>

export function createLatexCompileController(props: CompileProps, source: CompileSource) {
  const { state } = source
  const account = untrack(windowAccount)
  const preference = createLatexEditorPreference()
  const [isLocked, setLocked] = createSignal(false)
  /** Whether the debounce time after the last edit has passed. */
  const [isDue, setDue] = createSignal(false)
  /** Whether a requested compile waits for a change to end. */
  const [isRequested, setRequested] = createSignal(false)
  /** Whether the last compile could not begin, because the text could not be stored. */
  const [awaitsStorage, setAwaitsStorage] = createSignal(false)
  /** The number of project changes that are running or waiting for a compile to end. */
  const [changeCount, setChangeCount] = createSignal(0)
  const [compileEnd, setCompileEnd] = createSignal<PromiseWithResolvers<void>>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDisposed = false

  const jobs = createMemo(() => {
    const { projectID } = state
    if (!projectID || windowAccount() !== account) return undefined
    return latexCompileJobs(props.bridge.latex, { account, projectID, isLocal: props.backend === LOCAL_BACKEND })
  })
  const job = (): Readonly<LatexCompileJob> => jobs()?.job ?? NO_JOB
  /** The job of the shown PDF. It is kept during the next compile, because changing notices would move the pages. */
  const pdfJob = createMemo<Readonly<LatexCompileJob>>((last) => {
    const current = job()
    if (!current.lastID && !current.id) return NO_JOB
    return current.logState === "ready" && current.status === "success" ? { ...current } : last
  }, NO_JOB)
  const isRunning = () => !isDisposed && job().id !== ""
  const isBusy = () => props.deleting || props.reviewing || state.loading || state.composing || Boolean(state.conflict)
  const isBlocked = (reviewed: boolean) =>
    isDisposed || !props.active || !source.writable() || isBusy() || (isLocked() && !reviewed)

  async function compile(mainFile?: string, reviewed = false) {
    const project = jobs()
    // The compile waits for the user's decision on a conflict, so this opens the dialog for it.
    if (state.conflict) void source.save()
    if (!project || isBlocked(reviewed) || project.job.id) return false
    source.setState({ error: "" })
    if (changeCount() > 0 && !reviewed) {
      setRequested(true)
      await saveFirst()
      return false
    }
    async function prepare() {
      const isStored = await saveFirst()
      if (jobs() !== project) return false
      setAwaitsStorage(!isStored)
      return isStored && !isBlocked(reviewed)
    }
    return project.start(prepare, mainFile)
  }

  /** Compiles the text with the accepted edits. Postponed while another compile or an IME composition is running. */
  async function compileReviewed(mainFile?: string) {
    if (isRunning() || isBlocked(true)) setRequested(true)
    else await compile(mainFile, true)
  }

  function saveFirst() {
    if (state.asset) return !source.dirty()
    return source.dirty() || state.saving ? source.save() : true
  }

  function scheduleCompile() {
    cancelScheduledCompile()
    if (preference.autoCompile()) timer = setTimeout(setDue, DEBOUNCE_MS, true)
  }

  function cancelScheduledCompile() {
    clearTimeout(timer)
    setDue(false)
  }

  function cancelWaitingCompiles() {
    cancelScheduledCompile()
    setRequested(false)
    setAwaitsStorage(false)
  }

  async function cancel() {
    cancelWaitingCompiles()
    if (source.writable()) await jobs()?.cancel()
  }

  /** Runs a change to the project between two compiles: after the running one, and before the next. */
  async function runBetweenCompiles<Result>(change: () => Promise<Result>) {
    setChangeCount((count) => count + 1)
    try {
      while (isRunning()) await setCompileEnd((known) => known ?? Promise.withResolvers<void>()).promise
      return await change()
    } finally {
      setChangeCount((count) => count - 1)
    }
  }

  function resumeChanges() {
    untrack(compileEnd)?.resolve()
    setCompileEnd(undefined)
  }

  createEffect(() => job().id || resumeChanges())
  createEffect(on(jobs, (project) => void project?.load()))
  // The memo adopts each id only once. Otherwise a job that never ends would be polled each time the tab is shown.
  const agentJobID = createMemo(() => props.jobID)
  createEffect(on([jobs, agentJobID], ([project, id]) => id && project?.adopt(id)))
  createEffect(() => source.setState({ job: job().id, log: job().log }))
  createEffect(on(jobs, cancelWaitingCompiles))
  createEffect(on(() => state.path, cancelScheduledCompile))
  createEffect(() => preference.autoCompile() || cancelScheduledCompile())
  createEffect(() => (job().id === STARTING || job().cancelling) && cancelWaitingCompiles())
  /** When the running compile began, and how long the last one with a PDF took, if there was one. */
  let began = 0
  let usualMs: number | undefined
  createEffect(
    on([() => job().id, () => job().status], ([id, status], before) => {
      const lastID = before?.[0] ?? ""
      // The agent's compiles begin without the user.
      if (id && id !== lastID && lastID !== STARTING) began = Date.now()
      else if (!id && status === "success" && job().revision > 0) usualMs = Date.now() - began
    })
  )
  // A half-typed macro can make TeX run forever. Once the user has gone on writing, such a compile is given up.
  createEffect(() => {
    const isObsolete = isDue() && isRunning() && props.backend === LOCAL_BACKEND
    if (!isObsolete || usualMs === undefined) return
    const endlessAt = began + Math.max(usualMs * 3, MIN_ENDLESS_MS)
    const timer = setTimeout(() => void cancel().then(() => setRequested(true)), endlessAt - Date.now())
    onCleanup(() => clearTimeout(timer))
  })
  // The text is stored later, once a full disk has room again or the service answers.
  createEffect(() => awaitsStorage() && !source.dirty() && setRequested(true))
  createEffect(() => {
    if ((isDue() || isRequested()) && !job().id && changeCount() === 0 && !isBlocked(false)) void untrack(compile)
  })

  // A job found in the list has revision 0 and needs no refresh: opening the project has already loaded its PDF.
  const endedID = createMemo(() => (job().revision > 0 && !job().id ? job().lastID : ""))
  const hasNewPDF = () => endedID() !== "" && job().status === "success"
  createEffect(
    on(endedID, (id) => {
      if (!id) return
      if (hasNewPDF()) source.refreshPDF()
      sendEvent("quorvel:tool-end", { module: "latex" })
    })
  )

  onCleanup(() => {
    isDisposed = true
    clearTimeout(timer)
    resumeChanges()
  })

  return {
    job,
    pdfJob,
    preference,
    compile,
    /** Call this after edits were accepted, while the canvas is still locked. */
    compileReviewed,
    runBetweenCompiles,
    /** Whether a change to the project waits for the running compile. */
    hasWaitingChange: () => compileEnd() !== undefined,
    /** Whether a compile waits for a change to end. */
    isPostponed: () => (isDue() || isRequested()) && changeCount() > 0,
    /** The result of the last compile. "success" only if this window has followed the job to its end. */
    outcome: () => (job().failure || hasCompileErrors(job()) ? "failure" : hasNewPDF() && "success"),
    scheduleCompile,
    cancel,
    retryLog: () => void jobs()?.loadLog(),
    setLocked: (locked: boolean) => void setLocked(locked)
  }
}

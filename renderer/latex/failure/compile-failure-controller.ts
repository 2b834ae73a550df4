import { createComputed, createMemo, createSignal, on } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { LatexCompileError, LatexCompileJob } from "#renderer/latex/compile/job.ts"
import {
  diagnoseLatexCompile,
  latexCompileLocations,
  latexCompileSummary,
  type ProjectFiles
} from "#renderer/latex/failure/diagnosis.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export interface LatexCompileFailureProps {
  job: Readonly<LatexCompileJob>
  files: ProjectFiles
  /** False while the tab is hidden. */
  active: boolean
  retryLog: () => void
  onLocate: (error: LatexCompileError) => void
  /** Asks the agent for a fix. Resolves to true if the request was sent. */
  onFix: () => Promise<boolean>
  fixDisabled: boolean
  locateDisabled: boolean
}

export type CompileFailure = ReturnType<typeof createCompileFailure>

export function createCompileFailure(props: LatexCompileFailureProps) {
  const [index, setIndex] = createSignal(0)
  const [isLogOpen, setLogOpen] = createSignal(false)
  const [repairState, setRepairState] = createSignal<"ready" | "sending" | "sent" | "failed">("ready")
  const freshness = createFreshness()

  const summary = createMemo(() => latexCompileSummary(props.job.log, props.job.message, props.job.errors))
  const findings = createMemo(() => diagnoseLatexCompile(props.job.log, props.job.message))
  // Compares by value: the file list reloads after every save, which must not reset the selection to the first error.
  const locations = createMemo(() => latexCompileLocations(props.job.errors, props.files), undefined, {
    equals: (one, other) => JSON.stringify(one) === JSON.stringify(other)
  })
  /** Beside a PDF, this is the only place that shows the errors without a location. */
  const places = createMemo(() => [
    ...locations(),
    ...(props.job.failure ? [] : props.job.unlocatedErrors.map((message) => ({ file: "", line: 0, message })))
  ])
  const canRepair = () =>
    !props.fixDisabled && props.job.logState !== "loading" && (repairState() === "ready" || repairState() === "failed")

  function locate(offset: -1 | 0 | 1) {
    const { length } = places()
    const place = places()[setIndex((index() + offset + length) % length)]
    if (place?.file) props.onLocate(place)
  }

  async function requestRepair() {
    const isCurrent = freshness.supersede()
    setRepairState("sending")
    const isSent = await props.onFix().catch(logFailure("ask for the repair of a compile"))
    if (isCurrent()) setRepairState(isSent ? "sent" : "failed")
  }

  function reset() {
    freshness.invalidate()
    setIndex(0)
    setLogOpen(false)
    setRepairState("ready")
  }

  const jobKey = createMemo(() => `${props.job.generation} ${props.job.lastID}`)
  createComputed(on(jobKey, reset))
  createComputed(on(locations, () => setIndex(0)))
  createComputed(() => props.active || setLogOpen(false))

  return { summary, findings, places, index, locate, isLogOpen, setLogOpen, repairState, canRepair, requestRepair }
}

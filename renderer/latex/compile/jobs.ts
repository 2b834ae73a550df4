// The compile jobs of this window. All tabs of a project share one state and one polling loop.

import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import { isRecord } from "#common/json.ts"
import { createState } from "#renderer/kit/state.ts"
import { windowAccount } from "#renderer/latex/account.ts"
import {
  emptyLatexCompileJob,
  isFinal,
  type LatexCompileJob,
  outcomeOf,
  parseLatexCompileLog,
  parseLatexJobs,
  STARTING
} from "#renderer/latex/compile/job.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

const POLLING_LIMIT_MS = 300_000
const UNLISTED_LIMIT_MS = 2000
const MAX_ROUND_MS = 10_000
const MAX_PAUSE_MS = 2000

export type CompileBridge = Pick<QuorvelApi["latex"], "compile" | "status" | "log" | "cancelCompile">
type ProjectJobs = ReturnType<typeof createProjectJobs>

interface JobScope {
  /** The value of `windowAccount` when the project was opened. */
  account: string
  projectID: string
  /** Whether the project is compiled on this computer instead of in the cloud. */
  isLocal: boolean
}

const projects = new WeakMap<CompileBridge, Map<string, ProjectJobs>>()
let lastGeneration = 0
/** Sends jobs to other windows, so that a window with only the PDF is updated too. */
const otherWindows = new BroadcastChannel("quorvel:latex-compile")

export function latexCompileJobs(bridge: CompileBridge, scope: JobScope) {
  const known = projects.get(bridge) ?? new Map<string, ProjectJobs>()
  const key = JSON.stringify([scope.account, scope.projectID])
  const jobs = known.get(key) ?? createProjectJobs(bridge, scope)
  projects.set(bridge, known.set(key, jobs))
  return jobs
}

/** No operation rejects. A submitted job is followed even if its tab closes. */
function createProjectJobs(bridge: CompileBridge, { account, projectID, isLocal }: JobScope) {
  const [job, update] = createState(emptyLatexCompileJob())
  const patch = (change: Partial<LatexCompileJob>) => update((draft) => Object.assign(draft, change))
  const replaceJob = (change: Partial<LatexCompileJob>) =>
    patch({ ...emptyLatexCompileJob(), revision: job.revision, generation: ++lastGeneration, ...change })
  const listJobs = async () => parseLatexJobs(await unwrapOrLog("list the compile jobs", bridge.status(projectID)))

  /** Returns a function that checks whether the state still belongs to the same job. A change of account clears it. */
  function capture() {
    const { generation } = job
    return () => {
      if (job.generation !== generation) return false
      if (windowAccount() === account) return true
      patch(emptyLatexCompileJob())
      return false
    }
  }

  /** Returns true if a job was submitted. If `prepare` returns false, nothing is submitted and no error is shown. */
  async function start(prepare: () => Promise<boolean>, mainFile?: string) {
    if (job.id) return false
    replaceJob({ id: STARTING })
    const isCurrent = capture()
    const isPrepared = await prepare().catch(logFailure("prepare a compile"))
    if (!isCurrent()) return false
    if (isPrepared === false) {
      patch({ id: "" })
      return false
    }

    const answer = isPrepared ? await bridge.compile(projectID, mainFile).catch(logFailure("submit a compile")) : null
    if (!isCurrent()) return false
    const id = answer?.ok && isRecord(answer.value) ? answer.value["job_id"] : undefined
    if (typeof id !== "string" || !id) {
      const isDiskFull = answer?.ok === false && answer.code === "disk-full"
      patch({ id: "", status: "failed", isCancelRefused: false, failure: isDiskFull ? "disk-full" : "submit" })
      return false
    }
    void follow(id)
    otherWindows.postMessage({ account, projectID, id })
    return true
  }

  /** Follows a job that was started elsewhere. */
  function adopt(id: string) {
    if (job.id || (job.lastID === id && isFinal(job.status))) return
    replaceJob({})
    void follow(id, true)
  }

  async function follow(id: string, isAdopted = false): Promise<void> {
    patch({ id, lastID: id, status: "compiling" })
    const isCurrent = capture()
    const isFollowed = () => isCurrent() && job.id === id
    let waitedMs = 0
    let checkedAt = Date.now()
    while (isFollowed()) {
      const rows = await listJobs()
      if (!isFollowed()) return
      const row = rows?.find((row) => row.id === id)
      if (row && isFinal(row.status)) {
        finish(row.status, row.message)
        // The agent or another window has started a newer job, whose result replaces this one.
        const newer = rows?.find(({ time }) => time > row.time)
        return newer && adopt(newer.id)
      }
      // Limits each round, so that time spent in sleep mode doesn't count towards the timeout.
      waitedMs += Math.min(Date.now() - checkedAt, MAX_ROUND_MS)
      checkedAt = Date.now()
      // The tab's job may be so old that the service no longer lists it.
      if (isAdopted && !row && rows?.length && waitedMs > UNLISTED_LIMIT_MS) {
        replaceJob({})
        return load()
      }
      if (!rows || waitedMs > POLLING_LIMIT_MS) return finish("unconfirmed")
      await new Promise((resume) => setTimeout(resume, isLocal ? localPauseAfter(waitedMs) : MAX_PAUSE_MS))
    }
  }

  function finish(status: string, message = "") {
    patch({ ...outcomeOf(status), id: "", message, cancelling: false, revision: job.revision + 1 })
    void loadLog()
  }

  /** Follows the project's running job, or shows the result of the latest one. */
  async function load() {
    const isCurrent = capture()
    const rows = await listJobs()
    if (!isCurrent() || job.id || !rows) return
    const running = rows.find(({ status }) => status === "queued" || status === "compiling")
    if (running) return adopt(running.id)

    const [newest] = rows
    if (!newest) return
    if (job.lastID !== newest.id || job.status !== newest.status)
      replaceJob({ ...outcomeOf(newest.status), lastID: newest.id, message: newest.message, revision: 0 })
    if (job.logState === "idle") await loadLog()
  }

  async function loadLog() {
    if (!job.lastID || job.logState === "loading") return
    const isCurrent = capture()
    patch({ logState: "loading" })
    const log = parseLatexCompileLog(await unwrapOrLog("read a compile log", bridge.log(projectID, job.lastID)))
    if (!isCurrent()) return
    if (!log) return patch({ logState: "failed" })
    const { text, message, errors, unlocatedErrors } = log
    patch({ logState: "ready", log: text, message: message || job.message, errors, unlocatedErrors })
  }

  async function cancel() {
    const { id } = job
    if (!id || id === STARTING || job.cancelling) return
    const isCurrent = capture()
    patch({ cancelling: true, isCancelRefused: false })
    const answer = await unwrapOrLog("cancel a compile", bridge.cancelCompile(projectID, id))
    if (!isCurrent() || job.id !== id) return
    if (answer && isFinal(answer.status)) return finish(answer.status)
    patch({ cancelling: false, isCancelRefused: !answer })
  }

  otherWindows.addEventListener("message", ({ data }) => {
    if (data.projectID === projectID && data.account === account && windowAccount() === account) adopt(data.id)
  })

  return { job, start, adopt, load, loadLog, cancel }
}

/** Most compiles take less than a second, so the first polls follow each other quickly. */
const localPauseAfter = (waitedMs: number) => Math.min(Math.max(waitedMs / 30, 40), MAX_PAUSE_MS)

async function unwrapOrLog<Value>(attempt: string, call: Promise<DesktopResult<Value>>) {
  const answer = await call.catch(logFailure(attempt))
  if (answer?.ok) return answer.value
  return answer && logFailure(attempt)(answer.code)
}

// The compile jobs of this window: one record and one polling loop for a project, however many tabs show it.

import type { QuorvelApi } from "#common/bridge.ts"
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
import { failed } from "#renderer/platform/failed.ts"

const POLLING_LIMIT_MS = 300_000
const UNLISTED_LIMIT_MS = 2000
const LONGEST_ROUND_MS = 10_000
const LONGEST_PAUSE_MS = 2000

export type CompileBridge = Pick<QuorvelApi["latex"], "compile" | "status" | "log" | "cancelCompile">
type ProjectJobs = ReturnType<typeof createProjectJobs>

interface JobScope {
  /** The `windowAccount` for which the project was opened. */
  account: string
  projectID: string
  /** The project is compiled on this computer, and not by a cloud. */
  isLocal: boolean
}

const projects = new WeakMap<CompileBridge, Map<string, ProjectJobs>>()
let lastGeneration = 0
/** The PDF often stands in a window of its own, which must not wait for a click to show what was compiled here. */
const otherWindows = new BroadcastChannel("quorvel:latex-compile")

export function latexCompileJobs(bridge: CompileBridge, scope: JobScope) {
  const known = projects.get(bridge) ?? new Map<string, ProjectJobs>()
  const key = JSON.stringify([scope.account, scope.projectID])
  const jobs = known.get(key) ?? createProjectJobs(bridge, scope)
  projects.set(bridge, known.set(key, jobs))
  return jobs
}

/** No operation rejects, and none depends on the tab that called it once the job is submitted. */
function createProjectJobs(bridge: CompileBridge, { account, projectID, isLocal }: JobScope) {
  const [job, update] = createState(emptyLatexCompileJob())
  const patch = (change: Partial<LatexCompileJob>) => update((draft) => Object.assign(draft, change))
  const begin = (change: Partial<LatexCompileJob>) =>
    patch({ ...emptyLatexCompileJob(), revision: job.revision, generation: ++lastGeneration, ...change })
  const list = async () => parseLatexJobs(await valueOf("list the compile jobs", bridge.status(projectID)))

  /** Tells after a wait whether the record is still about the same job. Another account's answer empties it. */
  function hold() {
    const { generation } = job
    return () => {
      if (job.generation !== generation) return false
      if (windowAccount() === account) return true
      patch(emptyLatexCompileJob())
      return false
    }
  }

  /** True when a job was submitted. When `prepare` answers false, nothing is, and no failure shows. */
  async function start(prepare: () => Promise<boolean>, mainFile?: string) {
    if (job.id) return false
    begin({ id: STARTING })
    const isCurrent = hold()
    const isPrepared = await prepare().catch(failed("prepare a compile"))
    if (!isCurrent()) return false
    if (isPrepared === false) {
      patch({ id: "" })
      return false
    }

    const answer = isPrepared ? await bridge.compile(projectID, mainFile).catch(failed("submit a compile")) : null
    if (!isCurrent()) return false
    const id = answer?.ok && isRecord(answer.value) ? answer.value["job_id"] : undefined
    if (typeof id !== "string" || !id) {
      const isDiskFull = answer?.ok === false && answer.code === "disk-full"
      patch({ id: "", status: "failed", error: "compile", failure: isDiskFull ? "disk-full" : "submit" })
      return false
    }
    void follow(id)
    otherWindows.postMessage({ account, projectID, id })
    return true
  }

  /** Follows a job that was started elsewhere. */
  function adopt(id: string) {
    if (job.id || (job.lastID === id && isFinal(job.status))) return
    begin({})
    void follow(id, true)
  }

  async function follow(id: string, isAdopted = false): Promise<void> {
    patch({ id, lastID: id, status: "compiling" })
    const isCurrent = hold()
    const isFollowed = () => isCurrent() && job.id === id
    let [waitedMs, lookedAt] = [0, Date.now()]
    while (isFollowed()) {
      const rows = await list()
      if (!isFollowed()) return
      const row = rows?.find((row) => row.id === id)
      if (row && isFinal(row.status)) {
        finish(row.status, row.message)
        // The agent or another window has compiled since, and this outcome no longer describes the project.
        const newer = rows?.find(({ time }) => time > row.time)
        return newer && adopt(newer.id)
      }
      // A closed lid must not make the outcome unknown.
      waitedMs += Math.min(Date.now() - lookedAt, LONGEST_ROUND_MS)
      lookedAt = Date.now()
      // A tab can name a job so old that the service has dropped it for newer ones.
      if (isAdopted && !row && rows?.length && waitedMs > UNLISTED_LIMIT_MS) {
        begin({})
        return load()
      }
      if (!rows || waitedMs > POLLING_LIMIT_MS) return finish("unconfirmed")
      await new Promise((resume) => setTimeout(resume, isLocal ? localPauseAfter(waitedMs) : LONGEST_PAUSE_MS))
    }
  }

  function finish(status: string, message = "") {
    patch({ ...outcomeOf(status), id: "", message, cancelling: false, revision: job.revision + 1 })
    void loadLog()
  }

  /** Takes up the project's running job, or else shows how its newest one ended. */
  async function load() {
    const isCurrent = hold()
    const rows = await list()
    if (!isCurrent() || job.id || !rows) return
    const running = rows.find(({ status }) => status === "queued" || status === "compiling")
    if (running) return adopt(running.id)

    const [newest] = rows
    if (!newest) return
    if (job.lastID !== newest.id || job.status !== newest.status)
      begin({ ...outcomeOf(newest.status), lastID: newest.id, message: newest.message, revision: 0 })
    if (job.logState === "idle") await loadLog()
  }

  async function loadLog() {
    if (!job.lastID || job.logState === "loading") return
    const isCurrent = hold()
    patch({ logState: "loading" })
    const log = parseLatexCompileLog(await valueOf("read a compile log", bridge.log(projectID, job.lastID)))
    if (!isCurrent()) return
    if (!log) return patch({ logState: "failed" })
    patch({ logState: "ready", log: log.text, message: log.message || job.message, errors: log.errors })
  }

  async function cancel() {
    const { id } = job
    if (!id || id === STARTING || job.cancelling) return
    const isCurrent = hold()
    patch({ cancelling: true, error: "" })
    const answer = await valueOf("cancel a compile", bridge.cancelCompile(projectID, id))
    if (!isCurrent() || job.id !== id) return
    if (answer && isFinal(answer.status)) return finish(answer.status)
    patch({ cancelling: false, error: answer ? "" : "cancel" })
  }

  otherWindows.addEventListener("message", ({ data }) => {
    if (data.projectID === projectID && data.account === account && windowAccount() === account) adopt(data.id)
  })

  return { job, start, adopt, load, loadLog, cancel }
}

/** Most compiles take under a second, and the wait for their end should add little to it. */
const localPauseAfter = (waitedMs: number) => Math.min(Math.max(waitedMs / 30, 40), LONGEST_PAUSE_MS)

async function valueOf<Value>(attempt: string, call: Promise<DesktopResult<Value>>) {
  const answer = await call.catch(failed(attempt))
  if (answer?.ok) return answer.value
  return answer && failed(attempt)(answer.code)
}

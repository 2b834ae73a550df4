// Work that belongs to an open folder, not to whoever started it. Its starter may wait for it, or let it go on alone.

import { Cause, Context, Deferred, Effect, Exit, Fiber, Layer } from "effect"
import { errorMessage } from "#server/runtime/error/text.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** The text is what the work gave, or why it failed. */
type JobEnd = { readonly status: "completed" | "error"; readonly text: string } | { readonly status: "cancelled" }

interface JobInfo {
  readonly id: string
  readonly status: "running" | JobEnd["status"]
  /** Nobody is held up by it. */
  readonly background: boolean
  /** The session that the job works in, and the one that it works for. */
  readonly metadata: { readonly sessionId?: string; readonly parentSessionId?: string }
}

type Work = Effect.Effect<string, Error>

export class BackgroundJob extends Context.Service<
  BackgroundJob,
  {
    readonly list: () => Effect.Effect<readonly JobInfo[]>
    readonly get: (id: string) => Effect.Effect<JobInfo | undefined>
    /** Says no, and does nothing, while a job of this identifier runs. */
    readonly start: (job: Omit<JobInfo, "status">, work: Work) => Effect.Effect<boolean>
    /** Adds work to a running job, which then ends when all of its work has ended, and as the newest did. */
    readonly extend: (id: string, work: Work) => Effect.Effect<boolean>
    /** A job that is not known counts as cancelled. */
    readonly wait: (id: string) => Effect.Effect<JobEnd>
    /** Never ends for a job that stays in the foreground. */
    readonly waitForPromotion: (id: string) => Effect.Effect<void>
    /** Moves a running job into the background; tells whether it was in the foreground. */
    readonly promote: (id: string) => Effect.Effect<boolean>
    /** Ends when the work has cleaned up. */
    readonly cancel: (id: string) => Effect.Effect<void>
  }
>()("@kestrune/BackgroundJob") {
  static readonly layer = Layer.effect(BackgroundJob, Effect.gen(make))
  static readonly node = LayerNode.make({ service: BackgroundJob, layer: BackgroundJob.layer })
}

/** Cancels the jobs in and for a session, and those of the sessions in which these work, at any depth. */
export const cancelBackgroundJobs = Effect.fn("SessionRunState.cancelBackgroundJobs")(function* (
  jobs: BackgroundJob["Service"],
  sessionID: string
) {
  // Also those that have ended: a subagent may have left a task of its own in the background.
  const all = yield* jobs.list()
  const reached = new Set<string | undefined>([sessionID])
  const found = new Set<string>()
  // A set that grows while it is walked is walked to its new end.
  for (const owner of reached) {
    for (const { id, metadata } of all) {
      if (![id, metadata.sessionId, metadata.parentSessionId].includes(owner)) continue
      found.add(id)
      reached.add(id).add(metadata.sessionId ?? id)
    }
  }
  yield* Effect.forEach(found, jobs.cancel, { concurrency: "unbounded", discard: true })
})

interface Job {
  info: JobInfo
  readonly fibers: Fiber.Fiber<string, Error>[]
  readonly promoted: Deferred.Deferred<void>
  readonly ended: Deferred.Deferred<JobEnd>
}

/** Ended jobs are kept for those who ask late. */
const keptJobs = 100
const cancelled: JobEnd = { status: "cancelled" }

function* make() {
  const state = yield* perInstance(
    Effect.acquireRelease(
      Effect.sync(() => ({ jobs: new Map<string, Job>(), isClosed: false })),
      (state) => {
        state.isClosed = true
        return Effect.forEach([...state.jobs.values()], cancel, { concurrency: "unbounded" })
      }
    )
  )

  const find = (id: string) => Effect.map(state, ({ jobs }) => jobs.get(id))

  /** Looking for the job and adding the work are one synchronous step. */
  const add = (work: Work, choose: (jobs: Map<string, Job>) => Job | undefined) =>
    Effect.flatMap(state, (open) =>
      Effect.withFiber(({ context }) => {
        if (open.isClosed) return Effect.interrupt
        const job = choose(open.jobs)
        if (job === undefined) return Effect.succeed(false)
        const fiber = Effect.runForkWith(context)(Effect.andThen(Effect.yieldNow, work))
        job.fibers.push(fiber)
        fiber.addObserver(() => endIfDone(job))
        return Effect.succeed(true)
      })
    )

  return BackgroundJob.of({
    list: () => Effect.map(state, ({ jobs }) => [...jobs.values()].map(({ info }) => info)),
    get: (id) => Effect.map(find(id), (job) => job?.info),
    start: (info, work) =>
      add(work, (jobs) => {
        if (isRunning(jobs.get(info.id))) return undefined
        const ended = [...jobs.values()].filter((job) => !isRunning(job))
        for (const job of ended.slice(0, -keptJobs)) jobs.delete(job.info.id)
        const job: Job = {
          info: { ...info, status: "running" },
          fibers: [],
          promoted: Deferred.makeUnsafe(),
          ended: Deferred.makeUnsafe()
        }
        if (info.background) Deferred.doneUnsafe(job.promoted, Exit.void)
        jobs.delete(info.id)
        jobs.set(info.id, job)
        return job
      }),
    extend: (id, work) => add(work, (jobs) => (isRunning(jobs.get(id)) ? jobs.get(id) : undefined)),
    wait: (id) => Effect.flatMap(find(id), (job) => (job ? Deferred.await(job.ended) : Effect.succeed(cancelled))),
    waitForPromotion: (id) => Effect.flatMap(find(id), (job) => (job ? Deferred.await(job.promoted) : Effect.never)),
    promote: (id) =>
      Effect.map(find(id), (job) => {
        if (job?.info.status !== "running") return false
        job.info = { ...job.info, background: true }
        return Deferred.doneUnsafe(job.promoted, Exit.void)
      }),
    cancel: (id) => Effect.flatMap(find(id), cancel)
  })
}

function cancel(job: Job | undefined) {
  if (job?.info.status !== "running") return Effect.void
  // At once, since the work may cancel its session while it cleans up, and would then wait for itself.
  job.info = { ...job.info, status: "cancelled" }
  return Fiber.interruptAll([...job.fibers])
}

const isRunning = (job: Job | undefined) => job?.info.status === "running"

function endIfDone(job: Job) {
  const exits = job.fibers.map((fiber) => fiber.pollUnsafe())
  const newest = exits.at(-1)
  if (newest === undefined || exits.includes(undefined)) return
  const end = isRunning(job) ? endOf(newest) : cancelled
  job.info = { ...job.info, status: end.status }
  job.fibers.length = 0
  Deferred.doneUnsafe(job.ended, Exit.succeed(end))
}

function endOf(exit: Exit.Exit<string, Error>): JobEnd {
  if (Exit.isSuccess(exit)) return { status: "completed", text: exit.value }
  return Cause.hasInterruptsOnly(exit.cause)
    ? cancelled
    : { status: "error", text: errorMessage(Cause.squash(exit.cause)) }
}

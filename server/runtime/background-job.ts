// Runs jobs that belong to an open folder, not to their caller. A caller can wait for its job or leave it running.

import { Cause, Context, Deferred, Effect, Exit, Fiber, Layer } from "effect"
import { errorMessage } from "#server/runtime/error/text.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** `text` is the result, or the error message. */
type JobEnd = { readonly status: "completed" | "error"; readonly text: string } | { readonly status: "cancelled" }

interface JobInfo {
  readonly id: string
  readonly status: "running" | JobEnd["status"]
  /** Whether the job runs without a caller that waits for it. */
  readonly background: boolean
  /** The session in which the job works, and the session that started it. */
  readonly metadata: { readonly sessionId?: string; readonly parentSessionId?: string }
}

type Work = Effect.Effect<string, Error>

export class BackgroundJob extends Context.Service<
  BackgroundJob,
  {
    readonly list: () => Effect.Effect<readonly JobInfo[]>
    readonly get: (id: string) => Effect.Effect<JobInfo | undefined>
    /** Returns false and does nothing if a job with this id is running. */
    readonly start: (job: Omit<JobInfo, "status">, work: Work) => Effect.Effect<boolean>
    /** Adds work to a running job. The job ends when all its work has ended, with the result of the newest. */
    readonly extend: (id: string, work: Work) => Effect.Effect<boolean>
    /** Returns "cancelled" for an unknown job. */
    readonly wait: (id: string) => Effect.Effect<JobEnd>
    /** Waits until the job is moved into the background. Never returns for one that stays in the foreground. */
    readonly waitForPromotion: (id: string) => Effect.Effect<void>
    /** Moves a running job into the background. Returns false if it was there already. */
    readonly promote: (id: string) => Effect.Effect<boolean>
    /** Returns after the work has run its finalizers. */
    readonly cancel: (id: string) => Effect.Effect<void>
  }
>()("@kestrune/BackgroundJob") {
  static readonly layer = Layer.effect(BackgroundJob, Effect.gen(make))
  static readonly node = LayerNode.make({ service: BackgroundJob, layer: BackgroundJob.layer })
}

/** Cancels all jobs that work in or for a session, and recursively those of the sessions in which they work. */
export const cancelBackgroundJobs = Effect.fn("SessionRunState.cancelBackgroundJobs")(function* (
  jobs: BackgroundJob["Service"],
  sessionID: string
) {
  // Includes ended jobs, because a subagent may have left a background task of its own.
  const all = yield* jobs.list()
  const sessionIDs = new Set<string | undefined>([sessionID])
  const jobIDs = new Set<string>()
  // The loop also visits the sessions that are added to the set inside it.
  for (const owner of sessionIDs) {
    for (const { id, metadata } of all) {
      if (![id, metadata.sessionId, metadata.parentSessionId].includes(owner)) continue
      jobIDs.add(id)
      sessionIDs.add(id).add(metadata.sessionId ?? id)
    }
  }
  yield* Effect.forEach(jobIDs, jobs.cancel, { concurrency: "unbounded", discard: true })
})

interface Job {
  info: JobInfo
  readonly fibers: Fiber.Fiber<string, Error>[]
  readonly promoted: Deferred.Deferred<void>
  readonly ended: Deferred.Deferred<JobEnd>
}

/** How many ended jobs are kept, so that their result can still be read. */
const maxEndedJobs = 100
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

  /** Finds the job and adds the work in one synchronous step, so that the job can't end in between. */
  const addWork = (work: Work, findOrCreate: (jobs: Map<string, Job>) => Job | undefined) =>
    Effect.flatMap(state, (current) =>
      Effect.withFiber(({ context }) => {
        if (current.isClosed) return Effect.interrupt
        const job = findOrCreate(current.jobs)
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
      addWork(work, (jobs) => {
        if (isRunning(jobs.get(info.id))) return undefined
        const ended = [...jobs.values()].filter((job) => !isRunning(job))
        for (const job of ended.slice(0, -maxEndedJobs)) jobs.delete(job.info.id)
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
    extend: (id, work) => addWork(work, (jobs) => (isRunning(jobs.get(id)) ? jobs.get(id) : undefined)),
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
  // Set before the interruption: a finalizer of the work may cancel the session again, and would wait for itself.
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

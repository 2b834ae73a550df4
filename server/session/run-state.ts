// Coordinates the runs of each session: a prompt starts a run, or joins the current one.

import { Context, Effect, type Exit, Layer, Schema } from "effect"
import { BackgroundJob, cancelBackgroundJobs } from "#server/runtime/background-job.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type ExclusiveJob, type Job, makeRunners, type Stored } from "#server/session/runner.ts"
import { SessionStatus } from "#server/session/status.ts"

export { type Run } from "#server/session/runner.ts"

export class SessionBusyError extends Schema.TaggedError<SessionBusyError>()("SessionBusyError", {
  sessionID: Schema.String
}) {
  override get message() {
    return "The session is running. Interrupt it first."
  }
}

export class SessionRunState extends Context.Service<
  SessionRunState,
  {
    /**
     * Starts the work as the session's run, or joins the current run. Returns the result of the run that has read the
     * job's message. A run belongs to its instance: it continues if the caller is interrupted. If the run is cancelled,
     * each waiting caller gets the result of its own `onInterrupt`.
     */
    readonly ensureRunning: <A, E>(
      sessionID: string,
      onInterrupt: Effect.Effect<A, E>,
      job: Job<A, E>
    ) => Effect.Effect<A, E>
    /**
     * Stores a prompt. Waits while `exclusive` work changes the conversation. The session counts as busy meanwhile. If
     * it is cancelled then, the prompt is stored, but no run starts for it.
     */
    readonly admit: <A extends Stored, E>(sessionID: string, store: Effect.Effect<A, E>) => Effect.Effect<A, E>
    /**
     * Runs work that needs the session idle, without interruption or a change of status. Prompts that arrive meanwhile
     * are stored and answered after it.
     */
    readonly exclusive: <A, E>(sessionID: string, work: Effect.Effect<A, E>) => Effect.Effect<A, E | SessionBusyError>
    /**
     * Like `exclusive`, but the session shows as busy, prompts can be stored once `ready` has run, and `cancel`
     * interrupts the interruptible parts of the work.
     */
    readonly startShell: <A, E>(
      sessionID: string,
      work: ExclusiveJob<A, E>["work"]
    ) => Effect.Effect<A, E | SessionBusyError>
    /** Returns when the run and the session's background jobs have cleaned up. */
    readonly cancel: (sessionID: string) => Effect.Effect<void>
    /** Stops every run and background job of the instance, and prevents new ones. */
    readonly dispose: () => Effect.Effect<void>
  }
>()("@kestrune/SessionRunState") {
  static readonly layer = Layer.effect(SessionRunState, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionRunState,
    layer: SessionRunState.layer,
    dependencies: [BackgroundJob.node, SessionStatus.node]
  })
}

function* make() {
  const jobs = yield* BackgroundJob
  const status = yield* SessionStatus
  const runners = yield* perInstance(
    Effect.acquireRelease(
      Effect.map(status.marker, (markBusy) =>
        makeRunners<unknown, unknown>((sessionID) => status.set(sessionID, { type: "idle" }), markBusy)
      ),
      ({ dispose }) => dispose
    )
  )

  const runExclusive = Effect.fnUntraced(function* <A, E>(sessionID: string, job: ExclusiveJob<A, E>) {
    const exit = yield* (yield* runners).exclusive(sessionID, job)
    return exit === "busy" ? yield* new SessionBusyError({ sessionID }) : yield* exit
  })

  return SessionRunState.of({
    admit: (sessionID, store) => Effect.flatMap(runners, ({ admit }) => admit(sessionID, store)),
    exclusive: (sessionID, work) => runExclusive(sessionID, { work: () => work, isQuiet: true }),
    startShell: (sessionID, work) =>
      runExclusive(sessionID, {
        work: (ready) => Effect.andThen(status.set(sessionID, { type: "busy" }), work(ready)),
        isQuiet: false
      }),
    ensureRunning: Effect.fn("SessionRunState.ensureRunning")(function* <A, E>(
      sessionID: string,
      onInterrupt: Effect.Effect<A, E>,
      job: Job<A, E>
    ) {
      // All callers that join a run pass the same work, so the result has the expected type.
      const exit = (yield* (yield* runners).join(sessionID, job)) as Exit.Exit<A, E> | undefined
      return yield* exit ?? onInterrupt
    }),
    cancel: Effect.fn("SessionRunState.cancel")(function* (sessionID) {
      // Cancel both together: a run would continue without its subagent, and a job could start the run again.
      const cancellations = [(yield* runners).cancel(sessionID), cancelBackgroundJobs(jobs, sessionID)]
      yield* Effect.all(cancellations, { concurrency: "unbounded", discard: true })
    }),
    dispose: Effect.fn("SessionRunState.dispose")(function* () {
      const all = [(yield* runners).dispose, ...(yield* jobs.list()).map(({ id }) => jobs.cancel(id))]
      yield* Effect.all(all, { concurrency: "unbounded", discard: true })
    })
  })
}

// One runner for each session: a prompt starts it or joins it, and nothing falls between.

import { Context, Effect, type Exit, Layer, Schema } from "effect"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type Job, makeRunners } from "#server/session/runner.ts"
import { SessionStatus } from "#server/session/status.ts"

export { type Run } from "#server/session/runner.ts"

export class SessionBusyError extends Schema.TaggedError<SessionBusyError>()("SessionBusyError", {
  sessionID: Schema.String
}) {}

export class SessionRunState extends Context.Service<
  SessionRunState,
  {
    /**
     * Starts the work as the session's run, or joins the one that is going; returns the result of the run that has seen
     * the job's message. Runs belong to the directory instance, not to the caller. Every waiter of a cancelled run
     * gets the result of its own `onInterrupt`.
     */
    readonly ensureRunning: <A, E>(
      sessionID: string,
      onInterrupt: Effect.Effect<A, E>,
      job: Job<A, E>
    ) => Effect.Effect<A, E>
    /** Ends when the run and its clean-up have ended. */
    readonly cancel: (sessionID: string) => Effect.Effect<void>
    readonly assertNotBusy: (sessionID: string) => Effect.Effect<void, SessionBusyError>
  }
>()("@kestrune/SessionRunState") {
  static readonly layer = Layer.effect(SessionRunState, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionRunState,
    layer: SessionRunState.layer,
    dependencies: [SessionStatus.node]
  })
}

function* make() {
  const status = yield* SessionStatus
  const runners = yield* perInstance(
    Effect.acquireRelease(
      Effect.sync(() => makeRunners<any, any>((sessionID) => status.set(sessionID, { type: "idle" }))),
      ({ dispose }) => dispose
    )
  )

  return SessionRunState.of({
    ensureRunning: Effect.fn("SessionRunState.ensureRunning")(function* <A, E>(
      sessionID: string,
      onInterrupt: Effect.Effect<A, E>,
      job: Job<A, E>
    ) {
      const exit: Exit.Exit<A, E> | undefined = yield* (yield* runners).join(sessionID, job)
      return yield* exit ?? onInterrupt
    }),
    cancel: Effect.fn("SessionRunState.cancel")(function* (sessionID) {
      yield* (yield* runners).cancel(sessionID)
    }),
    assertNotBusy: Effect.fn("SessionRunState.assertNotBusy")(function* (sessionID) {
      if ((yield* runners).isBusy(sessionID)) return yield* new SessionBusyError({ sessionID })
    })
  })
}

// Answers the waiting prompts of the second runtime, with one run at a time for each conversation.

import { Cause, Context, Effect, Latch, Layer } from "effect"
import { Event } from "#common/records/event.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import { makeSessionPublisher } from "#server/history/v2/announce.ts"
import { SessionStore } from "#server/history/v2/store.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { LocationReplaced, LocationServiceMap } from "#server/runtime/location.ts"
import { makeRunCoordinator } from "#server/session/v2/coordinator.ts"
import { failureOf, SessionRunner } from "#server/session/v2/runner/runner.ts"

export class SessionExecution extends Context.Service<
  SessionExecution,
  {
    /**
     * Call this after a prompt was stored. Starts a run in the background, or lets the current one answer the prompt
     * too.
     */
    readonly wake: (sessionID: string) => Effect.Effect<void>
    /** Runs until no prompt waits in the session any more. Fails if the run fails. */
    readonly resume: (sessionID: string) => Effect.Effect<void, unknown>
    /** Stops the session's run, and returns when it has ended. */
    readonly interrupt: (sessionID: string) => Effect.Effect<void>
    /** The sessions with a current run. */
    readonly active: () => Effect.Effect<ReadonlySet<string>>
  }
>()("@kestrune/v2/SessionExecution") {
  static readonly layer = Layer.effect(SessionExecution, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: SessionExecution,
    layer: SessionExecution.layer,
    dependencies: [EventV2.node, InstanceStore.node, LocationServiceMap.node, SessionStore.node]
  })
}

function* make() {
  const events = yield* EventV2
  const instances = yield* InstanceStore
  const locations = yield* LocationServiceMap
  const sessions = yield* SessionStore
  /** Runs that may still be starting, for example while the services of their location are created. */
  const startLatches = new Map<string, Latch.Latch>()

  const drain = Effect.fnUntraced(function* (sessionID: string, force: boolean) {
    const startLatch = Latch.makeUnsafe()
    startLatches.set(sessionID, startLatch)
    yield* Effect.addFinalizer(() =>
      Effect.andThen(
        startLatch.open,
        Effect.sync(() => startLatches.delete(sessionID))
      )
    )
    const session = yield* sessions.get(sessionID)
    if (session === undefined) return yield* Effect.die(new Error(`Session not found: ${sessionID}`))
    const { location } = session
    const services = yield* Effect.onError(locations.runtime(location), (cause) =>
      Cause.hasInterruptsOnly(cause)
        ? Effect.void
        : makeSessionPublisher(events, session)(SessionEvent.ExecutionFailed, { error: failureOf(cause) })
    )
    const runner = Context.getUnsafe(services, SessionRunner)
    // Changed settings replace the services of the location, which stops the runs that use the old ones.
    const stopWhenReplaced = Effect.andThen(Context.getUnsafe(services, LocationReplaced).await, Effect.interrupt)
    const run = Effect.raceFirst(
      runner.run({ sessionID, force, onBegin: Effect.asVoid(startLatch.open) }),
      stopWhenReplaced
    )
    // Snapshots, MCP tools and the like belong to the folder's instance, which both runtimes use. It can't be opened if
    // the folder's settings are invalid.
    const instance = Effect.tapCause(instances.load(location), (cause) =>
      Cause.hasInterruptsOnly(cause) ? Effect.void : runner.refuse(sessionID, cause)
    )
    const runInInstance = Effect.flatMap(instance, (instance) => Effect.provideService(run, InstanceRef, instance))
    yield* Effect.tapCause(runInInstance, (cause) =>
      Cause.hasInterruptsOnly(cause) ? Effect.void : Effect.logError("Failed to drain Session", cause)
    ).pipe(Effect.annotateLogs({ "session.id": sessionID }))
  }, Effect.scoped)

  const { run, wake, interrupt: stop, active } = yield* makeRunCoordinator(drain)
  const interrupt = (sessionID: string) =>
    Effect.suspend(() => {
      const untilStarted = startLatches.get(sessionID)?.await ?? Effect.void
      // A run that hangs while it starts must end too.
      return Effect.andThen(Effect.timeoutOption(untilStarted, "10 seconds"), stop(sessionID))
    })
  // A deleted session is stopped at once: its waiting prompts don't have to be shown any more.
  const stopDeleted = events.listen(({ type, data }) =>
    type === Event.SessionDeleted.type ? stop((data as { readonly sessionID: string }).sessionID) : Effect.void
  )
  yield* Effect.acquireRelease(stopDeleted, (stop) => stop)

  return SessionExecution.of({
    wake,
    resume: run,
    interrupt,
    active: () => Effect.map(active, (sessions) => new Set(sessions))
  })
}

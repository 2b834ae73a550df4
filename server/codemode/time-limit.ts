// The time limit of a script. It doesn't include the time for which the user is asked, because that may take hours.

import { Context, Effect, FiberHandle } from "effect"

type WithoutTimeLimit = <A, E, R>(work: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>

const StopClock = Context.Reference<WithoutTimeLimit>("@kestrune/CodeMode.StopClock", {
  defaultValue: () => (work) => work
})

/** Stops the clock while a tool call waits for something that the script can't influence. */
export const withoutTimeLimit: WithoutTimeLimit = (work) => Effect.flatMap(StopClock, (stopClock) => stopClock(work))

/** Starts the clock. Returns a function that enables the script's tool calls to stop it. */
export const startClock = Effect.fnUntraced(function* (limitMs: number, onTimeout: Effect.Effect<unknown>) {
  const timer = yield* FiberHandle.make<unknown>()
  let [remainingMs, startedMs, waitingCalls] = [limitMs, 0, 0]

  const start = Effect.suspend(() => {
    startedMs = performance.now()
    return FiberHandle.run(timer, Effect.delay(onTimeout, remainingMs))
  })
  const stop = Effect.suspend(() => {
    remainingMs -= performance.now() - startedMs
    return FiberHandle.clear(timer)
  })
  const stopClock: WithoutTimeLimit = (work) =>
    Effect.acquireUseRelease(
      Effect.suspend(() => (waitingCalls++ === 0 ? stop : Effect.void)),
      () => work,
      () => Effect.suspend(() => (--waitingCalls === 0 ? start : Effect.void))
    )
  yield* start
  return Effect.provideService(StopClock, stopClock)
})

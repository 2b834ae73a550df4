// Stops a conversation for work that needs it idle, such as moving it to another place.

import { Context, Effect } from "effect"
import { isOfSecondRuntime } from "#server/history/session/second-runtime.ts"
import { Database } from "#server/runtime/database/database.ts"
import { LocationServiceMap } from "#server/runtime/location.ts"
import { SessionBusyError, SessionRunState } from "#server/session/run-state.ts"

/**
 * Returns a function that stops the runs of a session, and does some work before another run can start. Call it in the
 * instance in which the session runs.
 */
export const makeWhileStopped = Effect.gen(function* () {
  const { db } = yield* Database
  const locations = yield* LocationServiceMap
  const runs = yield* SessionRunState

  const interruptSecondRuntime = Effect.fnUntraced(function* (sessionID: string) {
    if (!(yield* isOfSecondRuntime(db, sessionID))) return
    const { SessionExecution } = yield* Effect.promise(() => import("#server/session/v2/execution.ts"))
    yield* Context.getUnsafe(yield* locations.shared, SessionExecution).interrupt(sessionID)
  })

  return <A, E>(sessionID: string, work: Effect.Effect<A, E>) =>
    Effect.andThen(
      Effect.andThen(runs.cancel(sessionID), interruptSecondRuntime(sessionID)),
      runs.exclusive(sessionID, work)
    ).pipe(Effect.retry({ while: (error) => error instanceof SessionBusyError, times: 10 }))
})

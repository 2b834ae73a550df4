// Node ends the process for a rejection that nobody awaits. The slip of a plugin, of a user's tool or of a library must
// not end every running turn.

import { Cause, Effect } from "effect"

/** Logs them as errors, with their stacks, while the scope is open. */
export const surviveStrayRejections = Effect.gen(function* () {
  const fork = Effect.runForkWith(yield* Effect.context<never>())
  const log = (reason: unknown) => void fork(Effect.logError("unhandled rejection", Cause.die(reason)))
  yield* Effect.acquireRelease(
    Effect.sync(() => process.on("unhandledRejection", log)),
    () => Effect.sync(() => process.off("unhandledRejection", log))
  )
})

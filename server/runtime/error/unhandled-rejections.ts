// Keeps the server running after an unhandled rejection. By default, Node would exit, so a bug in a plugin, tool or
// library would end every running turn.

import { Cause, Effect } from "effect"

/** Logs unhandled rejections with their stacks until the scope closes. */
export const logUnhandledRejections = Effect.gen(function* () {
  const fork = Effect.runForkWith(yield* Effect.context<never>())
  const log = (reason: unknown) => void fork(Effect.logError("unhandled rejection", Cause.die(reason)))
  yield* Effect.acquireRelease(
    Effect.sync(() => process.on("unhandledRejection", log)),
    () => Effect.sync(() => process.off("unhandledRejection", log))
  )
})

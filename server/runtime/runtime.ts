// Runs Effect operations from plain code.

import { type Effect, Layer, ManagedRuntime } from "effect"
import { withAmbient } from "#server/runtime/effect-bridge.ts"
import { observability } from "#server/runtime/log.ts"

/** Shared by all runtimes, so that a common service is built once and closed with the last runtime. */
const memoMap = Layer.makeMemoMapUnsafe()

/** Builds the services on the first call, and again on the first call after `dispose`. */
export function runtimeOf<R, E>(layer: Layer.Layer<R, E>) {
  let built: ManagedRuntime.ManagedRuntime<R, E> | undefined
  const runtime = () => (built ??= ManagedRuntime.make(Layer.provideMerge(layer, observability), { memoMap }))
  return {
    runPromise: <A, E>(operation: Effect.Effect<A, E, R>, options?: Effect.RunOptions) =>
      runtime().runPromise(withAmbient(operation), options),
    runPromiseExit: <A, E>(operation: Effect.Effect<A, E, R>, options?: Effect.RunOptions) =>
      runtime().runPromiseExit(withAmbient(operation), options),
    runFork: <A, E>(operation: Effect.Effect<A, E, R>) => runtime().runFork(withAmbient(operation)),
    /** Closes the services in reverse order. */
    dispose: async () => {
      const closing = built
      built = undefined
      await closing?.dispose()
    }
  }
}

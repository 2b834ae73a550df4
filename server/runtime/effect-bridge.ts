// Lets plain code, such as callbacks of libraries and plugins, run Effect operations with the right services.

import { AsyncLocalStorage } from "node:async_hooks"
import { Context, Effect, Fiber } from "effect"
import { type Instance, InstanceRef, WorkspaceRef } from "#server/runtime/instance/instance.ts"

interface EffectBridge<R = never> {
  /** Rejects with the operation's error. */
  readonly promise: <A, E>(operation: Effect.Effect<A, E, R>, options?: Effect.RunOptions) => Promise<A>
  /** Starts the operation without waiting for it. Its errors are ignored. */
  readonly fork: <A, E>(operation: Effect.Effect<A, E, R>) => Fiber.Fiber<A, E>
  readonly run: <A, E>(operation: Effect.Effect<A, E, R>) => Effect.Effect<A, E>
  /** Wraps a function so that `withAmbient` finds the instance and workspace in all that it starts, even later. */
  readonly bind: <Args extends unknown[], A>(work: (...args: Args) => A) => (...args: Args) => A
}

interface Place {
  readonly instance: Instance | undefined
  readonly workspaceID: string | undefined
}

/** Carries the instance through promises and timers, which have no fiber. */
const placeStorage = new AsyncLocalStorage<Place>()

/** Captures the services, instance and workspace of the calling operation. */
export const makeEffectBridge = <R = never>(): Effect.Effect<EffectBridge<R>, never, R> =>
  Effect.map(Effect.context<R>(), (services) => {
    const context = withAmbientPlace(services)
    const place = { instance: Context.get(context, InstanceRef), workspaceID: Context.get(context, WorkspaceRef) }
    const fork: EffectBridge<R>["fork"] = (operation) => placeStorage.run(place, Effect.runForkWith(context), operation)
    return {
      fork,
      promise: (operation, options) =>
        placeStorage.run(place, () => Effect.runPromiseWith(context)(operation, options)),
      run: (operation) =>
        Effect.acquireUseRelease(
          Effect.sync(() => fork(operation)),
          Fiber.join,
          Fiber.interrupt
        ),
      bind:
        <Args extends unknown[], A>(work: (...args: Args) => A) =>
        (...args: Args) =>
          placeStorage.run(place, () => work(...args))
    }
  })

/** Runs an operation in the instance and workspace of the plain code that starts it. */
export const withAmbient = <A, E, R>(operation: Effect.Effect<A, E, R>) =>
  Effect.provideContext(operation, withAmbientPlace(Context.empty()))

function withAmbientPlace<R>(context: Context.Context<R>) {
  const place = placeStorage.getStore()
  if (place === undefined) return context
  return context.pipe(
    Context.add(InstanceRef, Context.get(context, InstanceRef) ?? place.instance),
    Context.add(WorkspaceRef, Context.get(context, WorkspaceRef) ?? place.workspaceID)
  )
}

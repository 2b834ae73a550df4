// The way back into the services for code that has left them: callbacks of libraries, and plugins.

import { AsyncLocalStorage } from "node:async_hooks"
import { Context, Effect, Fiber } from "effect"
import { type Instance, InstanceRef, WorkspaceRef } from "#server/runtime/instance/instance.ts"

interface EffectBridge<R = never> {
  /** Rejects with the operation's failure. */
  readonly promise: <A, E>(operation: Effect.Effect<A, E, R>, options?: Effect.RunOptions) => Promise<A>
  /** Nobody waits for it, and nobody hears of its failure. */
  readonly fork: <A, E>(operation: Effect.Effect<A, E, R>) => Fiber.Fiber<A, E>
  readonly run: <A, E>(operation: Effect.Effect<A, E, R>) => Effect.Effect<A, E>
  /** Whatever the function starts, also later, finds the instance and the workspace through `withAmbient`. */
  readonly bind: <Args extends unknown[], A>(work: (...args: Args) => A) => (...args: Args) => A
}

interface Place {
  readonly instance: Instance | undefined
  readonly workspaceID: string | undefined
}

/** Follows promises and timers, where the references of a fiber don't reach. */
const ambient = new AsyncLocalStorage<Place>()

/** Captures the services, the instance and the workspace of the operation that makes it. */
export const makeEffectBridge = <R = never>(): Effect.Effect<EffectBridge<R>, never, R> =>
  Effect.map(Effect.context<R>(), (services) => {
    const context = orAmbient(services)
    const place = { instance: Context.get(context, InstanceRef), workspaceID: Context.get(context, WorkspaceRef) }
    const fork: EffectBridge<R>["fork"] = (operation) => ambient.run(place, Effect.runForkWith(context), operation)
    return {
      fork,
      promise: (operation, options) => ambient.run(place, () => Effect.runPromiseWith(context)(operation, options)),
      run: (operation) =>
        Effect.acquireUseRelease(
          Effect.sync(() => fork(operation)),
          Fiber.join,
          Fiber.interrupt
        ),
      bind:
        <Args extends unknown[], A>(work: (...args: Args) => A) =>
        (...args: Args) =>
          ambient.run(place, () => work(...args))
    }
  })

/** Lets an operation that plain code starts work in the instance and the workspace of that code. */
export const withAmbient = <A, E, R>(operation: Effect.Effect<A, E, R>) =>
  Effect.provideContext(operation, orAmbient(Context.empty()))

function orAmbient<R>(context: Context.Context<R>) {
  const place = ambient.getStore()
  if (place === undefined) return context
  return context.pipe(
    Context.add(InstanceRef, Context.get(context, InstanceRef) ?? place.instance),
    Context.add(WorkspaceRef, Context.get(context, WorkspaceRef) ?? place.workspaceID)
  )
}

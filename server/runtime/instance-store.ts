// Which directory instances are open, and how one is opened and closed.

import { Context, Effect } from "effect"
import { type Instance } from "#server/runtime/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** What an instance needs of the rooms above this one; the roof hands it in. */
export class InstanceBootstrap extends Context.Service<
  InstanceBootstrap,
  {
    /** The project and working tree of a directory. */
    readonly locate: (directory: string) => Effect.Effect<Pick<Instance, "worktree" | "project">, unknown>
    /** Starts the services of a new instance; runs inside it. */
    readonly run: () => Effect.Effect<void, unknown>
  }
>()("@kestrune/InstanceBootstrap") {
  static readonly node = LayerNode.unbound(InstanceBootstrap)
}

export class InstanceStore extends Context.Service<
  InstanceStore,
  {
    /** The instance of a directory, opened on first use. A failed start fails every caller that waited for it, and the next one tries again. */
    readonly load: (input: { readonly directory: string }) => Effect.Effect<Instance, unknown>
    /** Runs an operation inside the instance of a directory. */
    readonly provide: <A, E, R>(
      input: { readonly directory: string },
      operation: Effect.Effect<A, E, R>
    ) => Effect.Effect<A, E, R>
    /** Takes the instance out of the store, so that the next request opens a new one, and then closes it. */
    readonly dispose: (instance: Instance) => Effect.Effect<void>
    /** Closes every instance and announces "global.disposed". */
    readonly disposeAll: () => Effect.Effect<void>
  }
>()("@kestrune/InstanceStore") {
  static readonly node = LayerNode.unbound(InstanceStore)
}

// The sources of a location's system context.

import { Context, Effect, Layer, type Scope } from "effect"
import { SystemContext } from "#server/config/v2/context/context.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

interface ContextRegistration {
  readonly key: string
  readonly load: Effect.Effect<SystemContext>
}

export class SystemContextRegistry extends Context.Service<
  SystemContextRegistry,
  {
    /** Registers a source until the caller's scope closes. A duplicate key is a defect. */
    readonly register: (registration: ContextRegistration) => Effect.Effect<void, never, Scope.Scope>
    /** Loads all sources, sorted by key. */
    readonly load: () => Effect.Effect<SystemContext>
  }
>()("@kestrune/v2/SystemContextRegistry") {
  static readonly layer = Layer.sync(SystemContextRegistry, make)
  static readonly node = LayerNode.makeLocationNode({
    service: SystemContextRegistry,
    layer: SystemContextRegistry.layer
  })
}

function make() {
  // Shared by `register` and `load`, and kept for as long as the layer's service is.
  const registered = new Map<string, ContextRegistration["load"]>()
  return SystemContextRegistry.of({
    register: ({ key, load }) =>
      Effect.acquireRelease(
        Effect.suspend(() => {
          // The check is part of acquiring. A rejected duplicate therefore never gets a release
          // step, which would delete the entry of the first holder.
          if (registered.has(key)) return Effect.die(new Error(`Duplicate system context entry key: ${key}`))
          return Effect.sync(() => void registered.set(key, load))
        }),
        () => Effect.sync(() => registered.delete(key))
      ),
    load: () =>
      Effect.suspend(() => {
        // Read when the effect runs, not when `load` is called, so the list is current. Sorting
        // goes by characters: "a10" comes before "a2".
        const keys = [...registered.keys()].toSorted()
        const loads = keys.map((key) => registered.get(key)!)
        // The loads run at the same time, but their results keep the sorted order. Each may give
        // several sources, which stay together in their own order, since only the registration
        // keys are sorted.
        return Effect.map(Effect.all(loads, { concurrency: "unbounded" }), SystemContext.combine)
      })
  })
}

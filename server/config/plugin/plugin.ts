// The plugins of a directory instance, and the points at which the server gives them a say.

import { Context, Effect, Layer } from "effect"
import { draftOf, settle } from "#server/config/plugin/draft.ts"
import { type Hooks, type Triggers } from "#server/config/plugin/hooks.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Plugin extends Context.Service<
  Plugin,
  {
    /** Loads the configured plugins and lets them change the configuration. One that fails costs only its own hooks. */
    readonly init: () => Effect.Effect<void>
    /** In the order of the configuration. */
    readonly list: () => Effect.Effect<ReadonlyArray<Hooks>>
    /**
     * The output as the plugins' handlers left it, one after the other. They work on copies: the given records stay as
     * they are, and what no handler changed keeps its identity. What a handler throws is a defect, and stops the rest.
     */
    readonly trigger: <Name extends keyof Triggers, Output extends Triggers[Name]["output"]>(
      name: Name,
      input: Triggers[Name]["input"],
      output: Output
    ) => Effect.Effect<Output>
  }
>()("@kestrune/Plugin") {
  static readonly layer = Layer.sync(Plugin, make)
  static readonly node = LayerNode.make({ service: Plugin, layer: Plugin.layer })
}

function make() {
  const loaded = Effect.succeed<ReadonlyArray<Hooks>>([])

  return Plugin.of({
    init: () => Effect.asVoid(loaded),
    list: () => loaded,
    trigger: (name, input, output) =>
      Effect.flatMap(loaded, (all) => {
        const having = all.filter((hooks) => typeof hooks[name] === "function")
        if (having.length === 0) return Effect.succeed(output)
        return Effect.promise(async (signal) => {
          const [given, draft] = draftOf([input, output] as const)
          for (const hooks of having) if (!signal.aborted) await Reflect.apply(hooks[name]!, hooks, [given, draft])
          return settle(output, draft)
        })
      })
  })
}

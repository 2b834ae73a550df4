// Tools that the application registers once for all locations.

import { Context, Effect, Layer, type Scope } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { State } from "#server/runtime/registry/state.ts"
import { type InvalidToolNameError, register, type Registration, type ToolSet } from "#server/tool/v2/registration.ts"

export class ApplicationTools extends Context.Service<
  ApplicationTools,
  {
    /** Registers tools until the caller's scope closes. If two have the same name, the newer one wins. */
    readonly register: (tools: ToolSet) => Effect.Effect<void, InvalidToolNameError, Scope.Scope>
    readonly entries: () => ReadonlyMap<string, Registration>
  }
>()("@kestrune/ApplicationTools") {
  static readonly layer = Layer.sync(ApplicationTools, make)
  static readonly node = LayerNode.makeGlobalNode({ service: ApplicationTools, layer: ApplicationTools.layer })
}

function make() {
  const state = State.create({ initial: () => new Map<string, Registration>(), draft: (tools) => tools })

  return ApplicationTools.of({
    register: Effect.fn("ApplicationTools.register")((tools) =>
      register(tools, (registrations) =>
        state.transform((all) => {
          for (const [name, registration] of registrations) all.set(name, registration)
        })
      )
    ),
    entries: state.get
  })
}

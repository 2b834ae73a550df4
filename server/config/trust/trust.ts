// To which folders' settings the user has agreed.

import { Context, Effect, Layer } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Trust extends Context.Service<
  Trust,
  {
    /**
     * Whether what a folder brings may run. It needs no open instance. Of a repository, ask for the root of its working
     * tree.
     */
    readonly isTrusted: (directory: string) => Effect.Effect<boolean>
  }
>()("@kestrune/Trust") {
  static readonly layer = Layer.succeed(Trust, { isTrusted: () => Effect.succeed(true) })
  static readonly node = LayerNode.makeGlobalNode({ service: Trust, layer: Trust.layer })
}

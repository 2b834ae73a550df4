import { Context, Effect, Layer } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** What a turn has changed in the project's files. No states of them are kept yet, so there is nothing to tell. */
export class SessionSummary extends Context.Service<
  SessionSummary,
  { readonly summarize: (input: { readonly sessionID: string; readonly messageID: string }) => Effect.Effect<void> }
>()("@kestrune/SessionSummary") {
  static readonly layer = Layer.succeed(SessionSummary, { summarize: () => Effect.void })
  static readonly node = LayerNode.make({ service: SessionSummary, layer: SessionSummary.layer })
}

// Carries out what waits in the conversations of the second runtime: one run at a time for each.

import { Context, type Effect } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class SessionExecution extends Context.Service<
  SessionExecution,
  {
    /** Something new waits: begins a run in the background, or lets the one that is under way take it along. */
    readonly wake: (sessionID: string) => Effect.Effect<void>
    /** Returns when nothing waits in the session any more. */
    readonly resume: (sessionID: string) => Effect.Effect<void>
    /** Returns when nothing runs in the session any more. */
    readonly interrupt: (sessionID: string) => Effect.Effect<void>
    /** The sessions that run now. */
    readonly active: () => Effect.Effect<ReadonlySet<string>>
  }
>()("@kestrune/v2/SessionExecution") {
  static readonly node = LayerNode.unbound(SessionExecution, "global")
}

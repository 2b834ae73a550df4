// Whether a session is idle, at work, or waiting to try again.

import { Context, Effect } from "effect"
import { type SessionStatus as Status } from "#common/session.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class SessionStatus extends Context.Service<
  SessionStatus,
  {
    readonly get: (sessionID: string) => Effect.Effect<Status>
    /** The sessions of the instance that are not idle. */
    readonly list: () => Effect.Effect<Readonly<Record<string, Status>>>
    /** Announces the status, also when it is the same as before. */
    readonly set: (sessionID: string, status: Status) => Effect.Effect<void>
  }
>()("@kestrune/SessionStatus") {
  static readonly node = LayerNode.unbound(SessionStatus)
}

import { Context, Effect } from "effect"
import { type Todo } from "#common/session.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** The todo list that the agent keeps for a session. */
export class SessionTodo extends Context.Service<
  SessionTodo,
  {
    /** Replaces the whole list. */
    readonly update: (input: { readonly sessionID: string; readonly todos: ReadonlyArray<Todo> }) => Effect.Effect<void>
    readonly get: (sessionID: string) => Effect.Effect<ReadonlyArray<Todo>>
  }
>()("@kestrune/SessionTodo") {
  static readonly node = LayerNode.unbound(SessionTodo)
}

import { Context, Effect, Layer } from "effect"
import { type AgentInfo } from "#common/agent.ts"
import { type StoredMessage } from "#common/message.ts"
import { type Session } from "#common/session.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Notes that remind an agent of its mode. There are none yet, so the conversation stays as it is. */
export class SessionReminders extends Context.Service<
  SessionReminders,
  {
    readonly apply: (input: {
      readonly messages: ReadonlyArray<StoredMessage>
      readonly agent: AgentInfo
      readonly session: Session
    }) => Effect.Effect<ReadonlyArray<StoredMessage>>
  }
>()("@kestrune/SessionReminders") {
  static readonly layer = Layer.succeed(SessionReminders, { apply: ({ messages }) => Effect.succeed(messages) })
  static readonly node = LayerNode.make({ service: SessionReminders, layer: SessionReminders.layer })
}

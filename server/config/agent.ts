// The agents that a project offers: the built-in ones and those of its configuration.

import { Context, Effect } from "effect"
import { type AgentInfo } from "#common/agent.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Agent extends Context.Service<
  Agent,
  {
    readonly get: (name: string) => Effect.Effect<AgentInfo | undefined>
    readonly list: () => Effect.Effect<ReadonlyArray<AgentInfo>>
    readonly defaultInfo: () => Effect.Effect<AgentInfo>
  }
>()("@kestrune/Agent") {
  static readonly node = LayerNode.unbound(Agent)
}

// The agents that a project offers: the built-in ones and those of its configuration.

import { Context, Effect, Layer } from "effect"
import { type AgentInfo } from "#common/agent.ts"
import { agentsOf, defaultAgent } from "#server/config/agent/table.ts"
import { Config } from "#server/config/config.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Agent extends Context.Service<
  Agent,
  {
    readonly get: (name: string) => Effect.Effect<AgentInfo | undefined>
    readonly list: () => Effect.Effect<ReadonlyArray<AgentInfo>>
    readonly defaultInfo: () => Effect.Effect<AgentInfo>
  }
>()("@kestrune/Agent") {
  static readonly layer = Layer.effect(Agent, Effect.gen(make))
  static readonly node = LayerNode.make({ service: Agent, layer: Agent.layer, dependencies: [Config.node] })
}

function* make() {
  const config = yield* Config
  const agents = yield* perInstance(Effect.map(Effect.suspend(config.get), agentsOf))

  return Agent.of({
    get: (name) => Effect.map(agents, (all) => all.find((agent) => agent.name === name)),
    list: () => agents,
    defaultInfo: Effect.fn("Agent.defaultInfo")(function* () {
      const agent = defaultAgent(yield* agents, (yield* config.get()).default_agent)
      if (agent !== undefined) return agent
      const message = "every agent that could answer is disabled"
      return yield* Effect.die(new ConfigInvalidError({ path: "agent", message }))
    })
  })
}

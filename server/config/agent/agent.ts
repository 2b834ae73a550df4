// The agents of a project: the built-in ones and those of its configuration.

import { basename, dirname } from "node:path"
import { Context, Effect, Layer } from "effect"
import type { AgentInfo } from "#common/records/agent.ts"
import type { ModelRef } from "#common/records/message.ts"
import { defaultIn, limitedAgents } from "#server/config/agent/table.ts"
import { Config } from "#server/config/config.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { skillFile } from "#server/config/skill/discovery.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { containsPath, currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

interface AgentRequest {
  /** What the agent is for, in the user's words. */
  readonly description: string
  /** The default model is used if this is undefined. */
  readonly model?: ModelRef
}

interface GeneratedAgent {
  readonly identifier: string
  readonly whenToUse: string
  readonly systemPrompt: string
}

/** Lets a model design an agent. `provider/` implements this, since this folder can't import it. */
export class AgentGenerator extends Context.Service<
  AgentGenerator,
  {
    readonly generate: (
      request: AgentRequest & { readonly takenNames: readonly string[] }
    ) => Effect.Effect<GeneratedAgent, Error>
  }
>()("@kestrune/AgentGenerator") {
  static readonly node = LayerNode.unbound(AgentGenerator)
}

export class Agent extends Context.Service<
  Agent,
  {
    readonly get: (name: string) => Effect.Effect<AgentInfo | undefined>
    readonly list: () => Effect.Effect<readonly AgentInfo[]>
    readonly defaultInfo: () => Effect.Effect<AgentInfo>
    /** The name of `defaultInfo`. */
    readonly defaultAgent: () => Effect.Effect<string>
    /** Designs a new agent without storing it. Fails with the model's error. */
    readonly generate: (request: AgentRequest) => Effect.Effect<GeneratedAgent, Error>
  }
>()("@kestrune/Agent") {
  static readonly layer = Layer.effect(Agent, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Agent,
    layer: Agent.layer,
    dependencies: [AgentGenerator.node, Config.node, FSUtil.node, RuntimeFlags.node, Skill.node]
  })
}

function* make() {
  const config = yield* Config
  const fs = yield* FSUtil
  const generator = yield* AgentGenerator
  const skills = yield* Skill
  const { experimentalPlanMode } = yield* RuntimeFlags

  const agents = yield* perInstance(
    Effect.gen(function* () {
      const instance = yield* currentInstance
      const withFolder = (yield* skills.all()).filter(({ location }) => basename(location) === skillFile)
      const folders = yield* Effect.forEach(withFolder, ({ location }) =>
        Effect.orElseSucceed(fs.realPath(dirname(location)), () => dirname(location))
      )
      const skillFolders = folders.filter((folder) => !containsPath(folder, instance))
      const surroundings = { skillFolders, hasPlanFiles: experimentalPlanMode }
      return limitedAgents(yield* config.get(), yield* config.getWithoutFolder(), surroundings)
    })
  )

  const defaultInfo = Effect.fn("Agent.defaultInfo")(function* () {
    const agent = defaultIn(yield* agents, yield* config.get(), yield* config.getWithoutFolder())
    if (agent !== undefined) return agent
    const message = "every agent that could answer is disabled"
    return yield* Effect.die(new ConfigInvalidError({ path: "agent", message }))
  })

  return Agent.of({
    get: (name) => Effect.map(agents, (all) => all.find((agent) => agent.name === name)),
    list: () => agents,
    defaultInfo,
    defaultAgent: () => Effect.map(defaultInfo(), ({ name }) => name),
    generate: Effect.fn("Agent.generate")(function* (request) {
      return yield* generator.generate({ ...request, takenNames: (yield* agents).map(({ name }) => name) })
    })
  })
}

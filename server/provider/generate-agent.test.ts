import { createOpenAI } from "@ai-sdk/openai"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import type { AuthInfo } from "#common/records/auth.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { Agent, AgentGenerator } from "#server/config/agent/agent.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { agentGenerator } from "#server/provider/generate-agent.ts"
import { Provider } from "#server/provider/provider.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { instanceIn } from "#test/instance.ts"
import { type ScriptedModel, startModel } from "#test/stand-in/model.ts"

const agent = { identifier: "cite-checker", whenToUse: "核对引用时", systemPrompt: "你核对引用。" }

function generate({ url }: ScriptedModel, credential?: AuthInfo) {
  const client = createOpenAI({ baseURL: url, apiKey: "k" })
  const model = {
    id: "m",
    providerID: "openai",
    api: { id: "m", npm: "@ai-sdk/openai" },
    capabilities: {}
  } as ProviderModel
  const services = LayerNode.compile(Agent.node, [
    [AgentGenerator.node, agentGenerator],
    [Auth.node, Layer.mock(Auth, { revision: () => 0, get: () => Effect.succeed(credential) })],
    [
      Config.node,
      Layer.mock(Config, { get: () => Effect.succeed({}), getWithoutFolder: () => Effect.succeed(undefined) })
    ],
    [
      Plugin.node,
      Layer.mock(Plugin, { trigger: (_name, _input, output) => Effect.succeed({ ...output, system: ["one", "two"] }) })
    ],
    [
      Provider.node,
      Layer.mock(Provider, {
        defaultModel: () => Effect.succeed({ providerID: "openai", modelID: "m" }),
        getModel: () => Effect.succeed(model),
        getLanguage: () => Effect.succeed(credential ? client.responses("m") : client.chat("m"))
      })
    ],
    [Skill.node, Layer.mock(Skill, { all: () => Effect.succeed([]) })]
  ])
  return Effect.scopedWith((scope) =>
    Agent.use((agents) => agents.generate({ description: "核对引用" })).pipe(
      Effect.provide(services),
      Effect.provideService(InstanceRef, instanceIn("/论文", scope))
    )
  )
}

it.live("generates an agent with a new name, and refuses an incomplete one", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const answer = (value: object) => ({
      status: 200,
      body: { choices: [{ index: 0, message: { role: "assistant", content: JSON.stringify(value) } }] }
    })
    model.say(answer(agent), answer({ identifier: "half" }))
    assert.deepStrictEqual(yield* generate(model), agent)
    const { messages, response_format: format } = model.requests[0]!.body
    assert.deepStrictEqual([messages[0].content, messages[1].content], ["one", "two"])
    assert.match(messages[2].content, /"核对引用"\.\n\nIMPORTANT.*: build, plan, .*\n {2}Return/)
    assert.deepStrictEqual(format.json_schema.schema.required, Object.keys(agent))
    assert.propertyVal(yield* Effect.flip(generate(model)), "_tag", "AgentGenerationError")
  })
)

it.live("uses streaming with a subscription, and fails if the stream contains an error", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const subscription = { type: "oauth", access: "a", refresh: "r", expires: 0 } as const
    model.say(JSON.stringify(agent), [JSON.stringify(agent), { error: "overloaded" }])
    assert.deepStrictEqual(yield* generate(model, subscription), agent)
    assert.containSubset(model.requests[0]!.body, { instructions: "one\ntwo", store: false, stream: true })
    assert.lengthOf(model.requests[0]!.body.input, 1)
    assert.match(String(yield* Effect.flip(generate(model, subscription))), /overloaded/)
  })
)

import { createOpenAI } from "@ai-sdk/openai"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { type AuthInfo } from "#common/auth.ts"
import { type ProviderModel } from "#common/provider.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { agentsOf } from "#server/config/agent/table.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { generateAgent } from "#server/provider/generate-agent.ts"
import { Provider } from "#server/provider/provider.ts"
import { type ScriptedModel, startModel } from "#test/stand-in/model.ts"

const agent = { identifier: "cite-checker", whenToUse: "核对引用时", systemPrompt: "你核对引用。" }

const generate = ({ url }: ScriptedModel, credential?: AuthInfo) => {
  const client = createOpenAI({ baseURL: url, apiKey: "k" })
  const model = {
    id: "m",
    providerID: "openai",
    api: { id: "m", npm: "@ai-sdk/openai" },
    capabilities: {}
  } as ProviderModel
  return Effect.provide(generateAgent({ description: "核对引用" }), [
    Layer.mock(Agent, { list: () => Effect.succeed(agentsOf({}).slice(0, 2)) }),
    Layer.mock(Auth, { revision: () => 0, get: () => Effect.succeed(credential) }),
    Layer.mock(Config, { get: () => Effect.succeed({}) }),
    Layer.mock(Plugin, { trigger: (_name, _input, output) => Effect.succeed({ ...output, system: ["one", "two"] }) }),
    Layer.mock(Provider, {
      defaultModel: () => Effect.succeed({ providerID: "openai", modelID: "m" }),
      getModel: () => Effect.succeed(model),
      getLanguage: () => Effect.succeed(credential ? client.responses("m") : client.chat("m"))
    })
  ])
}

it.live("asks for an agent with a new name, and takes no half of one", () =>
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
    assert.match(messages[2].content, /"核对引用"\.\n\nIMPORTANT.*: build, plan\n {2}Return/)
    assert.deepStrictEqual(format.json_schema.schema.required, Object.keys(agent))
    assert.strictEqual((yield* Effect.flip(generate(model)))._tag, "AgentGenerationError")
  })
)

it.live("streams for a subscriber, and fails with an error in the stream", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const subscription = { type: "oauth", access: "a", refresh: "r", expires: 0 } as const
    model.say(JSON.stringify(agent), [JSON.stringify(agent), { error: "overloaded" }])
    assert.deepStrictEqual(yield* generate(model, subscription), agent)
    assert.containSubset(model.requests[0]!.body, { instructions: "one\ntwo", store: false, stream: true })
    assert.lengthOf(model.requests[0]!.body.input, 1)
    assert.include((yield* Effect.flip(generate(model, subscription))).message, "overloaded")
  })
)

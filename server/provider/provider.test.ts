import { mkdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { type ConfigInfo } from "#common/config/config.ts"
import { Provider } from "#server/provider/provider.ts"
import { Path } from "#server/runtime/global.ts"
import { configured } from "#test/configured.ts"
import { startModel } from "#test/stand-in/model.ts"

const withProvider = (config: ConfigInfo) => configured(Provider.node, config)

describe("a built-in package", () => {
  const cases = [
    ["@ai-sdk/openai-compatible", "authorization", "Bearer k-1"],
    ["@ai-sdk/openai", "authorization", "Bearer k-1"],
    ["@ai-sdk/anthropic", "x-api-key", "k-1"],
    ["@ai-sdk/google", "x-goog-api-key", "k-1"],
    ["@ai-sdk/github-copilot", "authorization", "Bearer k-1"]
  ] as const
  it.live.each(cases)("reaches its provider: %s", ([npm, header, value]) =>
    Effect.gen(function* () {
      const server = yield* startModel
      process.env["TEST_MODEL_PORT"] = new URL(server.url).port
      const options = {
        baseURL: "http://127.0.0.1:${TEST_MODEL_PORT}/v1",
        apiKey: "k-1",
        headers: { "x-lab": "heron" }
      }
      const models = { m1: { headers: { "x-model": "m1" } } }
      yield* Effect.gen(function* () {
        const providers = yield* Provider
        const model = yield* providers.getModel("p", "m1")
        const language = yield* providers.getLanguage(model)
        assert.strictEqual(yield* providers.getLanguage(model), language)
        const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text: "hi" }] }]
        const refused: any = yield* Effect.promise(() => Promise.resolve(language.doStream({ prompt })).catch((e) => e))
        assert.strictEqual(refused.statusCode, 400)
      }).pipe(withProvider({ provider: { p: { npm, options, models } } }))
      assert.deepInclude(server.requests[0]?.headers, { [header]: value, "x-lab": "heron", "x-model": "m1" })
    }).pipe(Effect.scoped)
  )
})

it.live("says what is wrong with a provider that cannot be used", () =>
  Effect.gen(function* () {
    const providers = yield* Provider
    const failure = (providerID: string) =>
      providers.getModel(providerID, "m1").pipe(Effect.flatMap(providers.getLanguage), Effect.flip)
    assert.match((yield* failure("strange")).message, /"strange" cannot be used: The package "some-package" is not/)
    assert.match((yield* failure("homeless")).message, /"homeless" cannot be used: "options.baseURL"/)
    assert.strictEqual((yield* failure("homless")).message, "Model not found: homless/m1. Did you mean: homeless?")
    assert.strictEqual((yield* failure("constructor")).message, "Model not found: constructor/m1.")
  }).pipe(
    withProvider({
      provider: { strange: { npm: "some-package", models: { m1: {} } }, homeless: { models: { m1: {} } } }
    })
  )
)

it.live("takes the model that the user named, used last, or has", () =>
  Effect.gen(function* () {
    const model = (config: ConfigInfo) =>
      Provider.use((providers) => providers.defaultModel()).pipe(
        Effect.catch((error) => Effect.succeed(error._tag)),
        withProvider(config)
      )
    const provider = { empty: {}, a: { models: { "gpt-5": {}, "gpt-6-mini": {}, "gpt-6": {} } } }
    assert.deepStrictEqual(yield* model({ provider }), { providerID: "a", modelID: "gpt-6" })
    assert.deepStrictEqual(yield* model({ provider, model: "x/y/z" }), { providerID: "x", modelID: "y/z" })
    assert.strictEqual(yield* model({}), "NoProvidersError")
    assert.strictEqual(yield* model({ provider: { empty: {} } }), "NoModelsError")

    mkdirSync(Path.state, { recursive: true })
    const recent = [{ providerID: "gone", modelID: "m" }, { providerID: 7 }, { providerID: "a", modelID: "gpt-5" }]
    writeFileSync(join(Path.state, "model.json"), JSON.stringify({ recent }))
    assert.deepStrictEqual(yield* model({ provider }), { providerID: "a", modelID: "gpt-5" })
  }).pipe(Effect.ensuring(Effect.sync(() => rmSync(join(Path.state, "model.json"), { force: true }))))
)

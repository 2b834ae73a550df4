/*
 * Drives the provider service with small configurations and compares what a caller gets: error
 * messages, addresses and chosen models. The later tests read once, change something, such as a
 * saved key, the catalogue or a service's answer, and read again to see which changes replace the
 * cached state. Their order matters: without the first read there would be no old state to
 * replace.
 */
import { once } from "node:events"
import { mkdirSync, rmSync, writeFileSync } from "node:fs"
import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { Auth } from "#server/config/auth.ts"
import { Catalox } from "#server/provider/catalox/catalox.ts"
import { readFeed } from "#server/provider/catalox/record.ts"
import { Provider } from "#server/provider/provider.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { withConfig } from "#test/with-config.ts"

const withProvider = (config: ConfigInfo) => withConfig(Provider.node, config)

it.live("explains why a provider can't be used", () =>
  Effect.gen(function* () {
    const providers = yield* Provider
    // Flipping turns the error into the result and a success into a failure, so a model that loads
    // after all can't pass unnoticed. Both steps are chained because a wrong name fails in
    // getModel, but wrong settings fail only in getLanguage.
    const failure = (providerID: string) =>
      providers.getModel(providerID, "m1").pipe(
        Effect.flatMap(providers.getLanguage),
        Effect.flip,
        Effect.map(({ message }) => message)
      )
    assert.match(yield* failure("strange"), /"strange" cannot be used: The package .* is not published/)
    assert.strictEqual(yield* failure("homeless"), '"options.baseURL" of the provider "homeless" is missing.')
    assert.match(yield* failure("azure"), /^AZURE_RESOURCE_NAME is missing/)
    assert.strictEqual(yield* failure("homless"), "Model not found: homless/m1. Did you mean: homeless?")
    // Every plain object inherits a member of this name. It must count as unknown, like any other
    // name that nobody configured.
    assert.strictEqual(yield* failure("constructor"), "Model not found: constructor/m1.")
  }).pipe(
    withProvider({
      provider: {
        strange: { npm: "merge-gateway-ai-sdk-provider", models: { m1: {} } },
        homeless: { models: { m1: {} } },
        azure: { npm: "@ai-sdk/azure", models: { m1: {} } }
      }
    })
  )
)

it.live("adds the version to Claude's address", () =>
  Effect.gen(function* () {
    const { getModel, getConnection } = yield* Provider
    const { access } = yield* getConnection(yield* getModel("claude", "m1"))
    assert.strictEqual(access.baseURL, "https://api.anthropic.com/v1")
  }).pipe(
    withProvider({ provider: { claude: { options: { baseURL: "https://api.anthropic.com/" }, models: { m1: {} } } } })
  )
)

it.live("finds the first model that matches a list of name fragments", () =>
  Effect.gen(function* () {
    const { closest } = yield* Provider
    // No id contains "haiku". Although "gpt" would find gpt-5 first, "mini" stands earlier in the
    // list, so gpt-6-mini wins.
    assert.deepStrictEqual(yield* closest("a", ["haiku", "mini", "gpt"]), { providerID: "a", modelID: "gpt-6-mini" })
    assert.isUndefined(yield* closest("a", ["haiku"]))
    assert.isUndefined(yield* closest("b", ["gpt"]))
  }).pipe(withProvider({ provider: { a: { models: { "gpt-5": {}, "gpt-6-mini": {} } } } }))
)

it.live("uses the configured model, the last used one, or the best available one", () =>
  Effect.gen(function* () {
    const model = (config: ConfigInfo) =>
      Provider.use((providers) => providers.defaultModel()).pipe(
        Effect.catch((error) => Effect.succeed(error._tag)),
        withProvider(config)
      )
    const provider = { empty: {}, a: { models: { "gpt-5": {}, "gpt-6-mini": {}, "gpt-6": {} } } }
    assert.deepStrictEqual(yield* model({ provider }), { providerID: "a", modelID: "gpt-6" })
    // Only the first slash separates provider and model. The configured model is returned
    // unchecked, so it doesn't matter that there is no provider "x".
    assert.deepStrictEqual(yield* model({ provider, model: "x/y/z" }), { providerID: "x", modelID: "y/z" })
    assert.strictEqual(yield* model({}), "NoProvidersError")
    assert.strictEqual(yield* model({ provider: { empty: {} } }), "NoModelsError")

    mkdirSync(Path.state, { recursive: true })
    // The first entry names a provider that doesn't exist and the second isn't a model reference.
    // Both are passed over, and the third wins over gpt-6, the choice without this file.
    const recent = [{ providerID: "gone", modelID: "m" }, { providerID: 7 }, { providerID: "a", modelID: "gpt-5" }]
    writeFileSync(join(Path.state, "model.json"), JSON.stringify({ recent }))
    assert.deepStrictEqual(yield* model({ provider }), { providerID: "a", modelID: "gpt-5" })
  }).pipe(Effect.ensuring(Effect.sync(() => rmSync(join(Path.state, "model.json"), { force: true }))))
)

it.live("updates open folders when a key is saved in another one", () =>
  Effect.gen(function* () {
    const { getProvider } = yield* Provider
    const auth = yield* Auth
    const keyOf = Effect.map(getProvider("lab"), (provider) => provider?.key)
    const tokens = (access: string) => ({ type: "oauth", access, refresh: "r", expires: 0 }) as const
    assert.isUndefined(yield* keyOf)
    yield* auth.set("lab", { type: "api", key: "mistyped" })
    assert.strictEqual(yield* keyOf, "mistyped")
    yield* auth.set("lab", tokens("first"))
    assert.strictEqual(yield* keyOf, "first")

    const known = yield* getProvider("lab")
    yield* auth.set("lab", tokens("renewed"))
    // Comparing the object itself shows that swapping one set of OAuth tokens for another keeps
    // the state, whereas a new kind of credential or its removal replaces it.
    assert.strictEqual(yield* getProvider("lab"), known)
    yield* auth.remove("lab")
    assert.isUndefined(yield* keyOf)
  }).pipe(withConfig(LayerNode.group([Provider.node, Auth.node]), { provider: { lab: { models: { m1: {} } } } }))
)

it.live("updates a folder that was opened before the catalogue was available", () => {
  let feed = {}
  let revision = 0
  const catalox = Layer.mock(Catalox, { get: () => Effect.succeed(feed), revision: () => revision })
  return Effect.gen(function* () {
    const { catalog } = yield* Provider
    assert.isEmpty(yield* catalog())
    feed = readFeed('{"lab":{"id":"lab","name":"Lab","models":{}}}')
    // While the feed is empty, a new revision is what makes the state outdated. Without this step
    // the empty catalogue would be kept.
    revision++
    assert.hasAllKeys(yield* catalog(), ["lab"])
  }).pipe(withConfig(Provider.node, {}, [Catalox.node, catalox]))
})

it.live("doesn't wait for a service's list of models, and updates an open folder when it arrives", () =>
  Effect.gen(function* () {
    // Holds the response back until the test answers, so the first read happens while the service
    // is still silent.
    const asked = Promise.withResolvers<ServerResponse>()
    const service = createServer((_, response) => asked.resolve(response))
    yield* Effect.promise(() => once(service.listen(0, "127.0.0.1"), "listening"))
    // Closing alone only stops new connections. If the test failed early, the unanswered request
    // would keep its connection, and with it the server, open.
    yield* Effect.addFinalizer(() => Effect.sync(() => service.close().closeAllConnections()))
    const baseURL = `http://127.0.0.1:${(service.address() as AddressInfo).port}/v1`

    yield* Effect.gen(function* () {
      const { list } = yield* Provider
      const window = Effect.map(list(), ({ lab }) => lab?.models["m1"]?.limit.context)
      assert.strictEqual(yield* window, 128_000)
      const response = yield* Effect.promise(() => asked.promise)
      response.end(JSON.stringify({ data: [{ id: "m1", max_model_len: 8192 }] }))
      // The answer is taken in by the background, which gives no signal to wait for. Each round
      // reads the state anew until 8192 has replaced the assumed 128,000.
      while ((yield* window) !== 8192) yield* Effect.sleep("5 millis")
    }).pipe(withProvider({ provider: { lab: { options: { baseURL }, models: { m1: {} } } } }))
  }).pipe(Effect.scoped)
)

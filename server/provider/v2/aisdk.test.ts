import { join } from "node:path"
import { pathToFileURL } from "node:url"
import type { LanguageModelV4 } from "@ai-sdk/provider"
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Scope } from "effect"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import type { Npm } from "#server/config/npm/npm.ts"
import { AISDK, prepareOptions } from "#server/provider/v2/aisdk.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { compatiblePlugin, packagePlugin } from "#server/provider/v2/plugin/packages.ts"
import { catalogLayer, modelWith } from "#test/catalog.ts"
import { scratchFolder } from "#test/scratch.ts"
import { startModel } from "#test/stand-in/model.ts"

const compatible = "@ai-sdk/openai-compatible"
/**
 * The id for the provider, "m-2", differs from the catalogue's "m", so an assertion shows which of
 * them was used. Fields in `api` replace the defaults.
 */
function toolkitModel(npm: string, api: object = {}, fields: object = {}) {
  const own = { id: "m-2", type: "aisdk" as const, package: npm, ...api }
  return { ...modelWith("m", fields), api: own }
}

/** Adds the two plugins that provide the packages. */
const withPackages = Effect.fnUntraced(function* (...infos: readonly ConfigInfoV2[]) {
  const { hook: aisdk } = yield* AISDK
  const host = { aisdk, catalog: yield* CatalogV2, integration: yield* Integration }
  // The configuration documents decide which packages may be installed. Without arguments there
  // are none.
  const entries = () => Effect.succeed(infos.map((info) => ({ type: "document" as const, info })))
  const npm = { add: () => Effect.die("nothing may be installed") } as unknown as Npm["Service"]
  yield* compatiblePlugin.effect(host)
  yield* packagePlugin(npm, { entries }).effect(host)
})

// Runs on the real clock, because a request to a server takes real time. `it.effect` would supply
// a test clock that stands still.
it.live("calls a model through its provider's package", () =>
  Effect.gen(function* () {
    yield* withPackages()
    const { language } = yield* AISDK
    const server = yield* startModel
    server.say("白鹭")
    // Fields of the request's body become settings of the package. The key therefore arrives as
    // the authorization header and not in the JSON.
    const request = { headers: { "x-own": "1" }, body: { apiKey: "k-123456" } }
    const model = toolkitModel(compatible, { url: server.url }, { request })
    const made = (yield* language(model)) as LanguageModelV4
    const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text: "hi" }] }]
    const text = yield* Effect.promise(async () => {
      let text = ""
      const { stream } = await made.doStream({ prompt })
      for await (const part of stream) if (part.type === "text-delta") text += part.delta
      return text
    })
    assert.strictEqual(text, "白鹭")
    const [sent] = server.requests
    assert.deepInclude(sent?.headers, { authorization: "Bearer k-123456", "x-own": "1" })
    assert.deepInclude(sent?.body, { model: "m-2", stream_options: { include_usage: true } })
    // The second call must return the same object, which proves that the model came from the
    // cache.
    assert.strictEqual(yield* language(model), made)
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.live("installs only packages that are named in the configuration", () =>
  Effect.gen(function* () {
    // The module's models are plain strings, so one comparison shows that its factory was used and
    // which id it received.
    const files = {
      "own.mjs": "export const createOwn = () => ({ languageModel: (id) => `own ${id}` })"
    }
    const file = pathToFileURL(join(scratchFolder(files), "own.mjs")).href
    // Names the file as a package in the configuration. It has to load without an installation,
    // since `npm.add` would end the test.
    yield* withPackages({ providers: { lab: { models: { m: { api: { type: "aisdk", package: file } } } } } })
    const { language } = yield* AISDK
    assert.strictEqual(yield* language(toolkitModel(file)), "own m-2")
    // The different id is necessary: models are cached by id and not by package, so "m" would
    // return "own m-2" again instead of failing.
    const { message } = yield* Effect.flip(language({ ...toolkitModel("of-the-feed"), id: "other" }))
    assert.match(message, /"lab" cannot be used: The package "of-the-feed" is installed only if/)
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.effect("calls the hooks in order, until their plugin is unloaded", () =>
  Effect.gen(function* () {
    const { hook, language } = yield* AISDK
    // A scope of its own, so that this one plugin can be unloaded while the other hooks stay.
    const plugin = yield* Scope.make()
    const seen: unknown[] = []
    yield* Scope.provide(
      hook.sdk((event) => void (event.sdk = { languageModel: (id) => id })),
      plugin
    )
    // Notes whether the hook before it has already supplied an SDK.
    yield* hook.sdk((event) => Effect.sync(() => void seen.push(event.sdk !== undefined)))
    // Sets a model only for "special". For other ids AISDK falls back to the SDK's
    // `languageModel`, which here returns the id it is given.
    yield* hook.language((event) => void (event.model.id === "special" && (event.language = "own")))

    assert.strictEqual(yield* language(toolkitModel("p")), "m-2")
    assert.strictEqual(yield* language({ ...toolkitModel("p"), id: "special" }), "own")
    yield* Scope.close(plugin, Exit.void)
    // Closing the scope removes the hook but not the cached models.
    assert.strictEqual(yield* language(toolkitModel("p")), "m-2", "known models stay")
    // `flip` makes the failure the result, so a model that can be created after all would fail the
    // test.
    const messageOf = (model: ReturnType<typeof modelWith>) =>
      Effect.map(Effect.flip(language(model)), ({ message }) => message)
    assert.include(yield* messageOf({ ...toolkitModel("q"), id: "new" }), "No AISDK provider plugin returned an SDK")
    assert.include(yield* messageOf(modelWith("native")), "Unsupported api native")
    // The hooks for SDKs ran only twice. The first "p" gave true, "special" reused its client, and
    // the repeated "p" came from the cache of models. Package "q" gave false because the supplying
    // hook was gone, and the native model was refused before any hook ran.
    assert.deepStrictEqual(seen, [true, false])
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

// Ids go away only for a package that stores items, and only if `store` is not true. Items that
// are no objects, such as "b", and an input that is a text pass unchanged.
it.live.each<[npm: string, body: object, sent: object]>([
  ["@ai-sdk/openai", { input: [{ id: "a", x: 1 }, "b"] }, { input: [{ x: 1 }, "b"] }],
  ["@ai-sdk/openai", { store: true, input: [{ id: "a" }] }, { store: true, input: [{ id: "a" }] }],
  ["@ai-sdk/openai", { input: "text" }, { input: "text" }],
  [compatible, { input: [{ id: "a" }] }, { input: [{ id: "a" }] }]
])("%s sends item ids only if they are stored: %j", ([npm, body, sent]) =>
  Effect.promise(async () => {
    const bodies: unknown[] = []
    // Given as a setting, this function takes the place of the network and records what would be
    // sent.
    const fetch = async (_: unknown, init: RequestInit) => {
      bodies.push(JSON.parse(String(init.body)))
      return new Response()
    }
    const model = toolkitModel(npm, { settings: { name: "own", fetch, chunkTimeout: 5, timeout: 1000 } })
    const options = prepareOptions(model, model.api)
    assert.deepInclude(options, { name: "own", timeout: 1000 })
    // The limit between chunks is enforced by the fetch function, so it must not reach the
    // package, while `timeout` stays among the settings.
    assert.notProperty(options, "chunkTimeout")
    // Calls the function as a package would. The method and the string body matter, since other
    // requests are passed on untouched.
    await (options["fetch"] as typeof globalThis.fetch)("http://lab.test", {
      method: "POST",
      body: JSON.stringify(body)
    })
    assert.deepStrictEqual(bodies, [sent])
  })
)

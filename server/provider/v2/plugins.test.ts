/*
 * Runs the catalogue, configuration and variant plugins against the services of catalogLayer, and
 * tests the price and date helpers directly. Each effect test registers its plugins in a scope and
 * then reads the outcome through CatalogV2 and Integration. The order of registration is part of
 * what is tested: the catalogue first, then the configuration that overrides it, then the variants
 * that fill the gaps. Catalogue updates arrive in background fibers, so the tests yield until the
 * expected provider appears.
 */
import { assert, it } from "@effect/vitest"
import { Deferred, Effect, Fiber } from "effect"
import { TestClock } from "effect/testing"
import { Event } from "#common/records/event.ts"
import type { IntegrationMethod, ModelCost } from "#common/records/v2/provider.ts"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import type { ProviderPlugin } from "#server/config/v2/plugin/provider-host.ts"
import { type Feed, type FeedCost, readFeed } from "#server/provider/catalox/record.ts"
import { AISDK } from "#server/provider/v2/aisdk.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { configurationPlugin } from "#server/provider/v2/plugin/configuration.ts"
import { costOf, feedPlugin, mergeCost, released } from "#server/provider/v2/plugin/feed.ts"
import { variantPlugin } from "#server/provider/v2/plugin/variants.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { catalogLayer } from "#test/catalog.ts"

const limit = { context: 1000, output: 100 }
const compatible = "@ai-sdk/openai-compatible"

/**
 * Takes the services from the test's context, so plugins run one after another in a test build on
 * the same state.
 */
const run = (plugin: ProviderPlugin) =>
  Effect.gen(function* () {
    const { hook: aisdk } = yield* AISDK
    yield* plugin.effect({ catalog: yield* CatalogV2, integration: yield* Integration, aisdk })
  })

/** Adds a catalogue that the test can change. */
const withFeed = Effect.fnUntraced(function* (providers: Record<string, object>) {
  // The copy is returned to the test, and get serializes it again on each call. A provider added
  // later is therefore part of the next refresh.
  const feed = { ...providers }
  const get = () => Effect.sync(() => readFeed(JSON.stringify(feed)))
  yield* run(feedPlugin({ get }, yield* EventV2))
  return feed
})

/**
 * Each argument stands for one configuration file, and later ones take precedence.
 */
const withDocuments = (...infos: readonly ConfigInfoV2[]) =>
  run(configurationPlugin({ entries: () => Effect.succeed(infos.map((info) => ({ type: "document", info }))) }))

it.effect("adds providers, models and modes from the catalogue, and follows its updates", () =>
  Effect.gen(function* () {
    const { model, provider } = yield* CatalogV2
    const integrations = yield* Integration
    // The mode sets a price, a header and a body field, so that the overlay's parts can be told
    // apart from the base model's.
    const modes = { fast: { cost: { input: 9 }, provider: { headers: { h: "1" }, body: { speed: "high" } } } }
    const models = {
      x: {
        id: "x",
        name: "X",
        limit: { context: 1000.5, output: 100 },
        release_date: "2025-02-03",
        experimental: { modes }
      },
      y: { id: "y", name: "Y", limit, provider: { api: "http://y.test" }, status: "beta" }
    }
    // The two providers differ in their variables: lab names one and becomes an integration, open
    // names none.
    const feed = yield* withFeed({
      lab: { id: "lab", name: "Lab", npm: compatible, api: "http://lab.test", env: ["QUORVEL_LAB_KEY"], models },
      open: { id: "open", name: "Open", models: {} }
    })

    const api = { type: "aisdk", package: compatible, url: "http://lab.test" } as const
    assert.deepInclude(yield* provider.get("lab"), { name: "Lab", api })
    // Neither the package nor the URL is in the record for x, so both must come from the provider.
    // The fractional context of 1000.5 is expected as 1000.
    assert.deepInclude(yield* model.get("lab", "x"), {
      name: "X",
      api: { ...api, id: "x" },
      time: { released: Date.UTC(2025, 1, 3) },
      limit
    })
    // The name and model id get the mode's suffix, but the API id stays x, which is what the
    // provider knows.
    assert.deepInclude(yield* model.get("lab", "x-fast"), {
      name: "X Fast",
      api: { ...api, id: "x" },
      request: { headers: { h: "1" }, body: { speed: "high" } }
    })
    // This model has its own URL but no package, so it must take the provider's package and keep
    // its URL.
    assert.deepInclude(yield* model.get("lab", "y"), {
      status: "beta",
      api: { ...api, id: "y", url: "http://y.test", settings: {} }
    })
    // The empty connections require that the variable isn't set where the tests run.
    const methods: readonly IntegrationMethod[] = [{ type: "key" }, { type: "env", names: ["QUORVEL_LAB_KEY"] }]
    assert.deepStrictEqual(yield* integrations.list(), [{ id: "lab", name: "Lab", methods, connections: [] }])
    // An integration without a connection makes lab unavailable, while open has no integration and
    // needs none.
    assert.deepStrictEqual(
      (yield* provider.available()).map(({ id }) => id),
      ["open"]
    )

    feed["new"] = { id: "new", name: "New", models: {} }
    yield* EventV2.use((events) => events.publish(Event.CatalogRefreshed, {}))
    // Publishing doesn't wait for the reload, which runs in the plugin's own fiber, so the test
    // yields until the provider is there.
    while ((yield* provider.get("new")) === undefined) yield* Effect.yieldNow
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.effect("doesn't wait for a slow catalogue, and adds it later", () =>
  Effect.gen(function* () {
    const { provider } = yield* CatalogV2
    // Stays pending until the test completes it, which imitates a catalogue that doesn't answer.
    const feed = yield* Deferred.make<Feed>()
    const catalox = { get: () => Deferred.await(feed) }
    // Forked, because the plugin waits for the test clock, which this fiber has yet to advance.
    const loading = yield* Effect.forkScoped(run(feedPlugin(catalox, yield* EventV2)))
    // Equals the plugin's limit for the first load. A shorter step would leave the join below
    // waiting.
    yield* TestClock.adjust("3 seconds")
    yield* Fiber.join(loading)
    // The plugin has finished starting although the catalogue is still missing.
    assert.deepStrictEqual(yield* provider.all(), [])
    // The original load was not interrupted by the timeout, so completing it now is enough; no
    // refresh event is needed.
    yield* Deferred.succeed(feed, { lab: { id: "lab", name: "Lab", models: {} } })
    while ((yield* provider.get("lab")) === undefined) yield* Effect.yieldNow
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.effect("applies the configuration files in order to the catalogue", () =>
  Effect.gen(function* () {
    const { model, provider } = yield* CatalogV2
    const integrations = yield* Integration
    const x = { id: "x", name: "X", limit, cost: { input: 5, output: 5 } }
    yield* withFeed({
      lab: {
        id: "lab",
        name: "Lab",
        npm: compatible,
        api: "http://lab.test",
        env: ["OLD"],
        models: { x, y: { ...x, id: "y" } }
      }
    })
    // Puts the name into both the header and the body, so the merged result shows which files
    // contributed.
    const request = (name: string) => ({ headers: { [name]: "1" }, body: { [name]: 1 } })
    // The first file sets most values and the second changes a few, which shows what is merged and
    // what is replaced. The provider home has no variables and mine has some, so only mine should
    // become an integration.
    yield* withDocuments(
      {
        model: "lab/y",
        providers: {
          lab: {
            name: "Our lab",
            request: request("a"),
            models: {
              x: {
                cost: { input: 1, output: 2 },
                variants: [{ id: "deep", body: { effort: "low", budget: 1 } }],
                limit: { output: 50 }
              },
              y: { disabled: true }
            }
          },
          home: { name: "Home", api: { type: "native", url: "http://home.test" } },
          mine: { env: ["QUORVEL_MINE"] }
        }
      },
      {
        model: "lab/x",
        providers: {
          lab: {
            request: request("b"),
            models: { x: { api: { id: "x-2" }, variants: [{ id: "deep", body: { effort: "high" } }] } }
          }
        }
      }
    )

    assert.deepInclude(yield* provider.get("lab"), {
      name: "Our lab",
      request: { headers: { a: "1", b: "1" }, body: { a: 1, b: 1 } }
    })
    const configured = yield* model.get("lab", "x")
    // The model id and the effort come from the second file, the prices, budget and output limit
    // from the first, and the package, URL and context limit from the catalogue.
    assert.deepInclude(configured, {
      name: "X",
      api: { id: "x-2", type: "aisdk", package: compatible, url: "http://lab.test" },
      cost: [{ input: 1, output: 2, cache: { read: 0, write: 0 } }],
      variants: [{ id: "deep", headers: {}, body: { effort: "high", budget: 1 } }],
      limit: { context: 1000, output: 50 }
    })
    assert.isFalse((yield* model.get("lab", "y"))?.enabled)
    // The integration of lab has no credential yet, and the default model should come from an
    // available provider.
    yield* integrations.connection.key({ integrationID: "lab", key: "k" })
    // The second file's lab/x wins over lab/y, which the first file also disables.
    assert.deepStrictEqual(yield* model.default(), configured)
    // Home is missing because it is no integration. Mine has no configured name, so its id is
    // shown.
    assert.deepStrictEqual(
      (yield* integrations.list()).map(({ id, name }) => [id, name]),
      [
        ["lab", "Our lab"],
        ["mine", "mine"]
      ]
    )
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.effect("adds two reasoning efforts to GLM 5.2 on compatible servers, and keeps configured ones", () =>
  Effect.gen(function* () {
    const { model } = yield* CatalogV2
    const named = (id: string, more: object = {}) => ({ [id]: { id, name: id, limit, ...more } })
    // One match and two near misses: the first id has a prefix and capitals, the second is another
    // version, and the third has a matching id but an incompatible package.
    const models = { ...named("z/GLM-5.2"), ...named("glm-5.1"), ...named("glm-5p2", { provider: { npm: "other" } }) }
    yield* withFeed({ lab: { id: "lab", name: "Lab", npm: compatible, api: "http://lab.test", models } })
    yield* withDocuments({
      providers: { lab: { models: { "z/GLM-5.2": { variants: [{ id: "max", body: { own: 1 } }] } } } }
    })
    // Must come after the configuration, or max would be generated before the configured variant
    // exists.
    yield* run(variantPlugin)
    const variantsOf = (id: string) => Effect.map(model.get("lab", id), (found) => found?.variants)
    // The configured max keeps its place and its body, without a generated effort, and only high
    // is appended.
    assert.deepStrictEqual(yield* variantsOf("z/GLM-5.2"), [
      { id: "max", headers: {}, body: { own: 1 } },
      { id: "high", headers: {}, body: { reasoning_effort: "high" } }
    ])
    assert.deepStrictEqual([yield* variantsOf("glm-5.1"), yield* variantsOf("glm-5p2")], [[], []])
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

const price = (input: number, output: number, read = 0): ModelCost => ({ input, output, cache: { read, write: 0 } })
/**
 * Builds a tier as the feed writes it, with the input price alone; the others are expected to
 * become 0.
 */
const tier = (size: number, input: number) => ({ tier: { type: "context", size } as const, input })
/**
 * Builds a tier as the result holds it. The input of 0 is only a filler, which the spread cost
 * replaces.
 */
const above = (size: number, cost: ModelCost) => ({ ...tier(size, 0), ...cost })

// No prices at all still give one base of zeros. In the second case the model's price above
// 200,000 tokens survives a mode without tiers, but its cache price is lost with the base. In the
// third, the mode replaces tier 10 in place, tier 20 stays, and tier 30 goes to the end although
// the mode lists it first.
it.each<[model: FeedCost | undefined, mode: FeedCost | undefined, expected: readonly ModelCost[]]>([
  [undefined, undefined, [price(0, 0)]],
  [
    { input: 1, output: 2, cache_read: 0.1, context_over_200k: { input: 2, output: 4 } },
    { input: 0.5, output: 1 },
    [price(0.5, 1), above(200_000, price(2, 4))]
  ],
  [
    { input: 1, cache_read: 0.1, tiers: [tier(10, 2), tier(20, 3)] },
    { tiers: [tier(30, 9), tier(10, 8)] },
    [price(0, 0), above(10, price(8, 0)), above(20, price(3, 0)), above(30, price(9, 0))]
  ]
])("merges the prices %j with those of a mode, %j", (model, mode, expected) => {
  assert.deepStrictEqual(mergeCost(costOf(model), mode), expected)
})

it("returns 0 for an invalid release date", () => {
  // A lenient Date.parse can read a date out of text such as "model 1", so the year is checked
  // first. A date without a time counts as midnight UTC.
  const dates = ["2025-02-03", "2025-02-03T04:05:06Z", "soon", "model 1", ""]
  assert.deepStrictEqual(dates.map(released), [Date.UTC(2025, 1, 3), Date.UTC(2025, 1, 3, 4, 5, 6), 0, 0, 0])
})

/*
 * Checks the catalogue through the changes that plugins make to it: which providers and models
 * count as available, how settings are merged, and what policies and invalid records do. Each of
 * these tests registers a transform on a fresh layer and then reads the result, with Integration
 * supplying the credentials. The table at the end needs no layer, since it calls `smallModel`
 * directly with lists of models and a fixed time.
 */
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import type { ModelV2 } from "#common/records/v2/provider.ts"
import { Policy } from "#server/config/location/policy.ts"
import type { CatalogDraft } from "#server/config/v2/plugin/provider-host.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { smallModel } from "#server/provider/v2/small-model.ts"
import { catalogLayer, eventTypes, modelWith } from "#test/catalog.ts"

const ids = (records: readonly { readonly id: string }[]) => records.map(({ id }) => id)

it.effect("lists the models that can be called with the existing credentials, newest first", () =>
  Effect.gen(function* () {
    const catalog = yield* CatalogV2
    const integrations = yield* Integration
    yield* integrations.transform((draft) => {
      // Each of these asks for a key. "local" is missing from the list and is therefore available
      // without any credentials.
      for (const integrationID of ["signed-out", "signed-in", "shared", "in-settings", "in-header"]) {
        draft.method.update({ integrationID, method: { type: "key" } })
      }
    })
    yield* integrations.connection.key({ integrationID: "signed-in", key: "k-123456" })
    yield* integrations.connection.key({ integrationID: "shared", key: "k-123456" })

    const { provider, model } = catalog
    yield* catalog.transform((draft) => {
      // Adds a provider with a single model "m". `released` is just a small number here, used for
      // sorting.
      const add = (
        id: string,
        released: number,
        change: Parameters<CatalogDraft["provider"]["update"]>[1] = () => {}
      ) => {
        draft.provider.update(id, change)
        draft.model.update(id, "m", (model) => void (model.time.released = released))
      }
      // Those that must stay unavailable get 9, the newest date, so they would come first in the
      // list if they slipped through.
      add("local", 1)
      add("signed-out", 9)
      add("signed-in", 2)
      add("off", 9, (provider) => void (provider.disabled = true))
      // Uses the credentials of another integration, which is signed in above.
      add("through-shared", 3, (provider) => void (provider.integrationID = "shared"))
      // Points to an integration that was never added, so there is no credential to find.
      add("through-nobody", 9, (provider) => void (provider.integrationID = "nobody"))
      // The next three bring their key along, in the body, the settings or a header, and need no
      // connection.
      add("in-body", 4, (provider) => void (provider.request.body["apiKey"] = "k-123456"))
      add("in-settings", 5, (provider) => void (provider.api.settings = { apiKey: "k-123456" }))
      add("in-header", 6, (provider) => void (provider.request.headers["Authorization"] = "Bearer k-123456"))
      // A second model of an available provider, switched off. It must not appear among the
      // models.
      draft.model.update("local", "off", (model) => void (model.enabled = false))
      draft.model.default.set("signed-out", "m")
    })

    // In the order of adding, with the dates 1 to 6. The list of models, newest first, is
    // therefore exactly the reverse.
    const available = ["local", "signed-in", "through-shared", "in-body", "in-settings", "in-header"]
    assert.deepStrictEqual(ids(yield* provider.available()), available)
    // The full list also contains the disabled provider and those without credentials.
    assert.lengthOf(yield* provider.all(), 9)
    assert.deepStrictEqual(
      (yield* model.available()).map(({ providerID }) => providerID),
      available.toReversed()
    )
    // While the configured default cannot be called, the newest available model takes its place,
    // here the one with the date 6.
    assert.strictEqual((yield* model.default())?.providerID, "in-header", "the configured one needs a sign-in")
    yield* integrations.connection.key({ integrationID: "signed-out", key: "k-123456" })
    // The new key takes effect at once, without another transform.
    assert.strictEqual((yield* model.default())?.providerID, "signed-out")
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.effect("merges the provider's settings with those of the model, which take precedence", () =>
  Effect.gen(function* () {
    const catalog = yield* CatalogV2
    yield* catalog.transform((draft) => {
      draft.provider.update("lab", (provider) => {
        provider.api = { type: "aisdk", package: "p", settings: { region: "a", mode: 1 } }
        // The `baseURL` in the body ends up as the `url` of the models' api and disappears from
        // the body, which leaves only `x`.
        provider.request = { headers: { a: "1", b: "1" }, body: { baseURL: "http://lab.test", x: 1 } }
      })
      // Inherits the package and its settings. Of the headers only `b` is replaced, so `a`
      // remains.
      draft.model.update("lab", "plain", (model) => {
        model.api.id = "plain-2"
        model.request.headers = { b: "2" }
      })
      // Replaces the whole api, yet the URL and the region still come from the provider. Only
      // `mode`, which both define, changes from 1 to 2.
      draft.model.update("lab", "own", (model) => {
        model.api = { id: "own", type: "aisdk", package: "q", settings: { mode: 2 } }
        // A change of the ids has no effect on where the model is found: it is still read as "own"
        // of "lab" below.
        Object.assign(model, { id: "moved", providerID: "elsewhere" })
      })
      // Gives a URL but no package. The result is a native api without the settings that belong to
      // the provider's package.
      draft.model.update("lab", "native", (model) => void (model.api.url = "http://native.test"))
    })
    const apiOf = (id: string) => Effect.map(catalog.model.get("lab", id), (model) => model?.api)
    const url = "http://lab.test"
    assert.deepInclude(yield* catalog.model.get("lab", "plain"), {
      api: { id: "plain-2", type: "aisdk", package: "p", url, settings: { region: "a", mode: 1 } },
      request: { headers: { a: "1", b: "2" }, body: { x: 1 } }
    } satisfies Partial<ModelV2>)
    const settings = { region: "a", mode: 2 }
    assert.deepStrictEqual(yield* apiOf("own"), { id: "own", type: "aisdk", package: "q", url, settings })
    assert.deepStrictEqual(yield* apiOf("native"), {
      id: "native",
      type: "native",
      url: "http://native.test",
      settings: {}
    })
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.effect("leaves out providers that a policy denies, and refuses invalid records", () =>
  Effect.gen(function* () {
    const { provider, transform } = yield* CatalogV2
    const heard = yield* eventTypes
    // Has to be loaded before the providers are added. The pattern "bad*" matches "badly" but not
    // "good".
    yield* Policy.use((policy) => policy.load([{ action: "provider.*", resource: "bad*", effect: "deny" }]))
    const add = (id: string) => transform((draft) => draft.model.update(id, "m", () => {}))
    yield* add("good")
    yield* add("badly")
    assert.deepStrictEqual(ids(yield* provider.all()), ["good"])
    // The denied provider still causes an update event, since its transform was accepted and only
    // its result is left out.
    assert.deepStrictEqual(heard, ["catalog.updated", "catalog.updated"])

    // A context limit of 0.5 makes the record invalid.
    const odd = transform((draft) => draft.model.update("new", "m", ({ limit }) => void (limit.context = 0.5)))
    // The scope of its own removes the refused transform again. If it stayed, the next one would
    // be applied together with the invalid record.
    assert.strictEqual((yield* Effect.exit(Effect.scoped(odd)))._tag, "Failure")
    yield* add("next")
    // "new" has left no trace, and later changes work as before.
    assert.deepStrictEqual(ids(yield* provider.all()), ["good", "next"])
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

describe("the model for side tasks", () => {
  // Fixed and passed to `smallModel`, so the ages of the models do not depend on the day of the
  // run.
  const now = Date.UTC(2026, 0, 1)
  // Counts a month as 30 days, which is precise enough for ages of 1, 10 and 19 months.
  const monthsAgo = (months: number) => ({ released: now - months * 30 * 24 * 60 * 60 * 1000 })
  // By default a suitable model: it uses tools, reads and writes text, and is one month old.
  // Without a price its list of costs is empty.
  const model = (id: string, price: number | undefined, fields: Partial<ModelV2> = {}) =>
    modelWith(id, {
      capabilities: { tools: true, input: ["text"], output: ["text"] },
      time: monthsAgo(1),
      cost: price === undefined ? [] : [{ input: price, output: 0, cache: { read: 0, write: 0 } }],
      ...fields
    })

  // For "kestrune", "gpt-5-nano" wins even at 5 against 0.1, but not while it is a beta. Elsewhere
  // a name like "a-mini" beats a lower price; otherwise the cheapest model with a price is chosen,
  // then the newer one, then the first. "azure" gets none. Free models, disabled ones, those aged
  // 19 months and those that read no text are never chosen.
  it.each<[chosen: string | undefined, models: readonly ModelV2[], provider?: string]>([
    [undefined, [model("gpt-mini", 1)], "azure"],
    ["gpt-5-nano", [model("a-mini", 0.1), model("gpt-5-nano", 5)], "kestrune"],
    ["a-mini", [model("a-mini", 0.1), model("gpt-5-nano", 0.2, { status: "beta" })], "kestrune"],
    ["a-mini", [model("large", 1), model("a-mini", 5)]],
    ["gemini", [model("minimal", 9), model("gemini", 1)]],
    ["cheap", [model("dear", 9), model("cheap", 1), model("unpriced", undefined)]],
    ["new", [model("old", 1, { time: monthsAgo(10) }), model("new", 1)]],
    ["first", [model("first", 1), model("second", 1)]],
    [undefined, [model("free", 0), model("aged", 1, { time: monthsAgo(19) }), model("off", 1, { enabled: false })]],
    [undefined, [model("ears", 1, { capabilities: { tools: true, input: ["audio"], output: ["text"] } })]]
  ])("is %s", (chosen, models, provider = "lab") => {
    // If no model is suitable, the result is undefined, as the first column expects.
    assert.strictEqual(smallModel(provider, models, now)?.id, chosen)
  })
})

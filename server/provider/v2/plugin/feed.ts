// Adds the public catalogue of models to a location.

import { Effect, Fiber, Option, Stream } from "effect"
import { Event } from "#common/records/event.ts"
import type { ModelCost, ModelV2, ProviderApi } from "#common/records/v2/provider.ts"
import type { CatalogDraft, ProviderPlugin } from "#server/config/v2/plugin/provider-host.ts"
import type { Catalox } from "#server/provider/catalox/catalox.ts"
import {
  type Feed,
  type FeedCost,
  type FeedModel,
  type FeedProvider,
  modeName,
  pricesOf
} from "#server/provider/catalox/record.ts"
import type { EventV2 } from "#server/runtime/event/event.ts"
import type { Editable } from "#server/runtime/registry/records.ts"

/** How long the first request in a location waits for a slow or missing catalogue. */
const firstLoadTimeoutMs = 3000

/**
 * Starts following updates, loads the catalogue, and then registers transforms that copy it into
 * the drafts. A later refresh replaces the data and reloads both registries, which needs no new
 * transforms.
 */
export const feedPlugin = (catalox: Pick<Catalox["Service"], "get">, events: EventV2["Service"]): ProviderPlugin => ({
  id: "catalox",
  effect: Effect.fnUntraced(function* ({ integration, catalog }) {
    // Integrations are reloaded first, because they determine which providers are available.
    const reload = Effect.ignoreCause(Effect.andThen(integration.reload(), catalog.reload()), { log: "Error" })
    // Shared by the loader and both transforms. They read the variable whenever they run, so a
    // reload after an assignment is enough. Until the first load it is empty and adds nothing.
    let feed: Feed = {}
    const readCatalogue = Effect.map(catalox.get(), (latest) => void (feed = latest))
    // Starts before the first load, so that a refresh published during it isn't missed. The fiber
    // ends with the plugin's scope.
    yield* events.subscribe(Event.CatalogRefreshed).pipe(
      Stream.runForEach(() => Effect.andThen(readCatalogue, reload)),
      Effect.forkScoped({ startImmediately: true })
    )
    // If the catalogue is slow, the first request gets only the configured providers, and the others are added later.
    const first = yield* Effect.forkScoped(readCatalogue)
    // The load has its own fiber, so the timeout ends only the waiting. Awaiting yields an exit,
    // so a load that fails in time counts as finished and doesn't fail the plugin. A load that
    // finishes in time needs no reload, because the transforms are registered afterwards.
    if (Option.isNone(yield* Effect.timeoutOption(Fiber.await(first), firstLoadTimeoutMs))) {
      yield* Effect.forkScoped(Effect.andThen(Fiber.await(first), reload))
    }

    yield* integration.transform((draft) => {
      for (const { id: integrationID, name, env = [] } of Object.values(feed)) {
        // Providers that name no variables need no sign-in here, so they get no integration.
        if (env.length === 0) continue
        draft.update(integrationID, (ref) => void (ref.name = name))
        draft.method.update({ integrationID, method: { type: "key" } })
        draft.method.update({ integrationID, method: { type: "env", names: env } })
      }
    })
    yield* catalog.transform((draft) => Object.values(feed).forEach((provider) => addProvider(draft, provider)))
  })
})

/**
 * Adds a model for each mode next to its base model: x with the mode fast also gives x-fast. Both
 * are built from the same feed record; the mode only overlays name, prices and request.
 */
function addProvider(draft: CatalogDraft, provider: FeedProvider) {
  draft.provider.update(provider.id, (known) => {
    known.name = provider.name
    known.api = apiOf(provider)
  })
  for (const model of Object.values(provider.models)) {
    const base = costOf(model.cost)
    draft.model.update(provider.id, model.id, (known) => applyModel(known, provider, model, { cost: base }))
    for (const [mode, { cost, provider: request }] of Object.entries(model.experimental?.modes ?? {})) {
      const overlay = { name: modeName(model, mode), cost: mergeCost(base, cost), request }
      draft.model.update(provider.id, `${model.id}-${mode}`, (known) => applyModel(known, provider, model, overlay))
    }
  }
}

type FeedMode = NonNullable<NonNullable<FeedModel["experimental"]>["modes"]>[string]

/**
 * What a mode changes. Missing names and prices fall back to the feed's own.
 */
interface Overlay {
  readonly name?: string
  readonly cost?: readonly ModelCost[]
  readonly request?: FeedMode["provider"] | undefined
}

/**
 * Without a package the API is native. The URL key is left out, not set to undefined, if there is
 * none.
 */
const apiOf = ({ npm, api: url }: Pick<FeedProvider, "npm" | "api">): ProviderApi => ({
  ...(npm === undefined ? { type: "native", settings: {} } : { type: "aisdk", package: npm }),
  ...(url !== undefined && { url })
})

/**
 * Fills the model from the feed. It overwrites whatever the listed fields held, variants and
 * prices included, so configured values must be applied afterwards.
 */
function applyModel(
  model: Editable<ModelV2>,
  provider: Pick<FeedProvider, "npm">,
  feed: FeedModel,
  { name = feed.name, cost = costOf(feed.cost), request }: Overlay = {}
) {
  const { npm, api } = feed.provider ?? {}
  // A model with only its own URL uses the provider's package.
  const packageName = api === undefined ? npm : (npm ?? provider.npm)
  // Limits are rounded down to whole tokens, so 1000.5 becomes 1000. An input limit is set only if
  // the feed has one.
  const { context, input, output } = feed.limit
  Object.assign(model, {
    name,
    api: {
      id: feed.id,
      ...apiOf({ ...(packageName !== undefined && { npm: packageName }), ...(api !== undefined && { api }) })
    },
    capabilities: {
      tools: feed.tool_call ?? false,
      input: [...(feed.modalities?.input ?? [])],
      output: [...(feed.modalities?.output ?? [])]
    },
    variants: [],
    time: { released: released(feed.release_date) },
    cost: [...cost],
    status: feed.status ?? "active",
    enabled: true,
    limit: {
      context: Math.floor(context),
      ...(input !== undefined && { input: Math.floor(input) }),
      output: Math.floor(output)
    }
  } satisfies Partial<ModelV2>)
  // Deleted rather than set to undefined, so that the key is absent.
  if (feed.family === undefined) delete model.family
  else model.family = feed.family
  // Added to the headers and body already there. A base model has no overlay request, so nothing
  // changes.
  Object.assign(model.request.headers, request?.headers)
  Object.assign(model.request.body, request?.body)
}

/** Returns milliseconds since the epoch, or 0 if the date is invalid. */
export const released = (date = "") => (/^\d{4}-/.test(date) && Date.parse(date)) || 0

/** Returns the base prices, followed by those for long contexts. */
export function costOf(feed: FeedCost = {}): readonly ModelCost[] {
  // The result has at least one element, since the base prices come first even for an empty feed.
  // The separate price above 200,000 tokens becomes an ordinary context tier at the end.
  const { tiers = [], context_over_200k: over200K } = feed
  return [
    pricesOf(feed),
    ...tiers.map(({ tier: { type, size }, ...prices }) => ({
      tier: { type, size: Math.floor(size) },
      ...pricesOf(prices)
    })),
    ...(over200K === undefined ? [] : [{ tier: { type: "context" as const, size: 200_000 }, ...pricesOf(over200K) }])
  ]
}

/** The mode's prices replace the model's. Tiers that only the model has are kept. */
export function mergeCost(model: readonly ModelCost[], mode: FeedCost | undefined): readonly ModelCost[] {
  if (mode === undefined) return model
  const [base, ...modeTiers] = costOf(mode)
  // Tiers are keyed by size, and a repeated key keeps its place but takes the new value. Model
  // tiers 10 and 20 with mode tiers 30 and 10 give 10 from the mode, 20 from the model, then 30.
  // The model's base price is dropped, even where the mode leaves a price out.
  const tiers = new Map([...model.slice(1), ...modeTiers].map((cost) => [cost.tier?.size, cost]))
  return [base!, ...tiers.values()]
}

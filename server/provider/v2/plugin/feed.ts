// Brings the public catalogue of models into a location.

import { Effect, Fiber, Option, Stream } from "effect"
import { Event } from "#common/event.ts"
import type { CatalogDraft, ProviderPlugin } from "#server/config/v2/plugin/provider-host.ts"
import type { Catalox } from "#server/provider/catalox/catalox.ts"
import { type Feed, type FeedProvider, modeName } from "#server/provider/catalox/record.ts"
import { apiOf, applyModel, costOf, mergeCost } from "#server/provider/v2/catalog/from-feed.ts"
import type { EventV2 } from "#server/runtime/event/event.ts"

/** How long the first request of a location waits for a feed that is slow or not there. */
const patienceMs = 3000

export const feedPlugin = (catalox: Pick<Catalox["Service"], "get">, events: EventV2["Service"]): ProviderPlugin => ({
  id: "catalox",
  effect: Effect.fnUntraced(function* ({ integration, catalog }) {
    // Availability follows from the integrations, so they come first.
    const reload = Effect.ignoreCause(Effect.andThen(integration.reload(), catalog.reload()), { log: "Error" })
    let feed: Feed = {}
    const read = Effect.map(catalox.get(), (latest) => void (feed = latest))
    yield* events.subscribe(Event.CatalogueRefreshed).pipe(
      Stream.runForEach(() => Effect.andThen(read, reload)),
      Effect.forkScoped({ startImmediately: true })
    )
    // Whoever asks first has the configured providers, and the others once they are there.
    const first = yield* Effect.forkScoped(read)
    if (Option.isNone(yield* Effect.timeoutOption(Fiber.await(first), patienceMs))) {
      yield* Effect.forkScoped(Effect.andThen(Fiber.await(first), reload))
    }

    yield* integration.transform((draft) => {
      for (const { id: integrationID, name, env = [] } of Object.values(feed)) {
        if (env.length === 0) continue
        draft.update(integrationID, (ref) => void (ref.name = name))
        draft.method.update({ integrationID, method: { type: "key" } })
        draft.method.update({ integrationID, method: { type: "env", names: env } })
      }
    })
    yield* catalog.transform((draft) => Object.values(feed).forEach((provider) => addProvider(draft, provider)))
  })
})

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

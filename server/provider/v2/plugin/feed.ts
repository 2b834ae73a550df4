// Brings the public catalogue of models into a location.

import { Effect, Stream } from "effect"
import { Event } from "#common/event.ts"
import { type ProviderPlugin } from "#server/config/v2/plugin/provider-host.ts"
import { type Catalox } from "#server/provider/catalox/catalox.ts"
import { modeName } from "#server/provider/catalox/record.ts"
import { apiOf, applyModel, costOf, mergeCost } from "#server/provider/v2/catalog/from-feed.ts"
import { type EventV2 } from "#server/runtime/event/event.ts"

export const feedPlugin = (catalox: Catalox["Service"], events: EventV2["Service"]): ProviderPlugin => ({
  id: "catalox",
  effect: Effect.fnUntraced(function* ({ integration, catalog }) {
    // Availability follows from the integrations, so they come first.
    const reload = Effect.andThen(integration.reload(), catalog.reload())
    yield* events.subscribe(Event.CatalogueRefreshed).pipe(
      Stream.runForEach(() => Effect.ignoreCause(reload, { log: "Error" })),
      Effect.forkScoped({ startImmediately: true })
    )

    yield* integration.transform((draft) =>
      Effect.map(catalox.get(), (feed) => {
        for (const { id: integrationID, name, env = [] } of Object.values(feed)) {
          if (env.length === 0) continue
          draft.update(integrationID, (ref) => void (ref.name = name))
          draft.method.update({ integrationID, method: { type: "key" } })
          draft.method.update({ integrationID, method: { type: "env", names: env } })
        }
      })
    )

    yield* catalog.transform((draft) =>
      Effect.map(catalox.get(), (feed) => {
        for (const provider of Object.values(feed)) {
          draft.provider.update(provider.id, (known) => {
            known.name = provider.name
            known.api = apiOf(provider)
          })
          for (const model of Object.values(provider.models)) {
            const base = costOf(model.cost)
            draft.model.update(provider.id, model.id, (known) => applyModel(known, provider, model, { cost: base }))
            for (const [mode, { cost, provider: request }] of Object.entries(model.experimental?.modes ?? {})) {
              const overlay = {
                name: modeName(model, mode),
                cost: mergeCost(base, cost),
                ...(request !== undefined && { request })
              }
              draft.model.update(provider.id, `${model.id}-${mode}`, (known) =>
                applyModel(known, provider, model, overlay)
              )
            }
          }
        }
      })
    )
  })
})

// One value of the catalogue, and the changes that plugins can make to it.

import type { ModelRef } from "#common/message.ts"
import { emptyModel, emptyProvider, ModelV2, ProviderV2 } from "#common/v2/provider.ts"
import type { CatalogDraft } from "#server/config/v2/plugin/provider-host.ts"
import { assertValid, type Editable, recordDraft } from "#server/runtime/registry/records.ts"

interface Entry {
  readonly provider: ProviderV2
  readonly models: Map<string, ModelV2>
}

/**
 * The default is only a reference to a model. Setting it checks nothing, and removing the model or
 * its provider leaves it in place.
 */
export interface CatalogValue {
  readonly providers: Map<string, Entry>
  default: ModelRef | undefined
}

export const emptyCatalog = (): CatalogValue => ({ providers: new Map(), default: undefined })

export function catalogDraft(value: CatalogValue): CatalogDraft {
  const { providers } = value

  // Both update methods go through here, so a model can be updated before its provider: the
  // provider is then created empty.
  const entryOf = (id: string) => {
    const entry = providers.get(id) ?? { provider: emptyProvider(id), models: new Map() }
    providers.set(id, entry)
    return entry
  }

  return {
    provider: {
      // A copy, so callers can remove providers while going through the list.
      list: () => [...providers.values()],
      get: (id) => providers.get(id),
      update(id, change) {
        const provider = entryOf(id).provider as Editable<ProviderV2>
        change(provider)
        // Set after the change, which could have altered the ID; the map still has the provider
        // under the old one.
        provider.id = id
        moveAddress(provider)
        assertValid(ProviderV2, provider)
      },
      remove: (id) => void providers.delete(id)
    },
    model: {
      get: (providerID, modelID) => providers.get(providerID)?.models.get(modelID),
      update(providerID, modelID, change) {
        const models = recordDraft(entryOf(providerID).models, ModelV2, "id", (id) => emptyModel(providerID, id))
        models.update(modelID, (model) => {
          change(model)
          model.providerID = providerID
          moveAddress(model)
        })
      },
      remove: (providerID, modelID) => void providers.get(providerID)?.models.delete(modelID),
      default: {
        get: () => value.default,
        set: (providerID, modelID) => void (value.default = { providerID, modelID })
      }
    }
  }
}

/** Settings of provider packages name the address among the options. */
function moveAddress({ api, request: { body } }: Pick<Editable<ProviderV2>, "api" | "request">) {
  if (typeof body["baseURL"] !== "string") return
  // The address among the options wins over one already in api.url. Since the option is then
  // deleted, a later update without a baseURL keeps the moved address.
  api.url = body["baseURL"]
  delete body["baseURL"]
}

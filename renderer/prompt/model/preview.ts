import { type ModelKey, resolveDefaultModel } from "#renderer/state/model/key.ts"
import { modelName } from "#renderer/state/model/model-name.ts"
import { isFreeKestruneModel } from "#renderer/state/model/providers.ts"
import type { ProviderCatalog } from "#renderer/sync/read/catalog.ts"

export interface ModelPreviewInput {
  /** The catalogue of the whole server, which is loaded before that of the directory. */
  catalog: ProviderCatalog | undefined
  selected?: ModelKey | undefined
  agent?: ModelKey | undefined
  /** Whether the user has chosen the agent. */
  selectedAgent?: boolean
  lastSent?: ModelKey | undefined
  configured?: string | undefined
  primaryProvider?: string | undefined
  agentServiceConfigured?: boolean
}

/** Returns the model that a new session will most likely use, to show while its directory is loading. */
export function promptModelPreview(input: ModelPreviewInput) {
  const { catalog, primaryProvider } = input
  if (!catalog) return undefined

  const preview = (key: ModelKey | undefined) => {
    const model =
      key && catalog.connected.includes(key.providerID) && catalog.all.get(key.providerID)?.models[key.modelID]
    if (!model) return undefined
    if (primaryProvider && !input.agentServiceConfigured && isFreeKestruneModel(key.providerID, model.cost))
      return undefined
    return { providerID: key.providerID, name: modelName(model.name) }
  }

  const chosen = input.selected ?? (input.selectedAgent ? input.agent : undefined)
  if (chosen) return preview(chosen)
  const [first] = catalog.connected.flatMap((providerID) => {
    const modelID = catalog.default[providerID]
    return modelID && providerID === (primaryProvider ?? providerID) ? [{ providerID, modelID }] : []
  })
  return (
    preview(input.lastSent) ??
    preview(input.agent ?? resolveDefaultModel(catalog.defaultModel, input.configured) ?? first)
  )
}

/*
 * Fills what a model leaves open with its provider's values: headers and body members are merged
 * by key with the model's winning, while the api depends on the types of both.
 */
import { Record } from "effect"
import type { ModelV2, ProviderV2 } from "#common/v2/provider.ts"

/** The model as it is called: what it leaves open, its provider says. */
export const projected = (provider: ProviderV2, model: ModelV2): ModelV2 => ({
  ...model,
  api: projectedApi(provider, model),
  request: {
    ...model.request,
    headers: { ...provider.request.headers, ...model.request.headers },
    body: { ...provider.request.body, ...model.request.body }
  }
})

export function projectedApi(provider: Pick<ProviderV2, "api">, { api }: Pick<ModelV2, "api">): ModelV2["api"] {
  const below = provider.api
  if (api.type === "native") {
    const isOpen = api.url === undefined && Record.isEmptyRecord(api.settings)
    // Only the model's ID is kept, since it set neither address nor settings.
    return isOpen ? { ...below, id: api.id } : api
  }
  if (below.type === "native") return api
  const url = api.url ?? below.url
  return { ...api, ...(url !== undefined && { url }), settings: { ...below.settings, ...api.settings } }
}

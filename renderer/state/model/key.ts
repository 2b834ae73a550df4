export interface ModelKey {
  providerID: string
  modelID: string
}

export const sameModel = (a: ModelKey, b: ModelKey) => a.providerID === b.providerID && a.modelID === b.modelID

export const toModelKey = (model: { id: string; provider: { id: string } }): ModelKey => ({
  providerID: model.provider.id,
  modelID: model.id
})

/** Identifies a model in lists and in the stored preferences. */
export const modelKeyText = ({ providerID, modelID }: ModelKey) => `${providerID}:${modelID}`

/**
 * Returns the catalogue's default model. Until that is known (`undefined`), the configured "provider/model". Null means
 * no default.
 */
export function resolveDefaultModel(current: ModelKey | null | undefined, configured: string | undefined) {
  if (current !== undefined) return current ?? undefined
  const [, providerID, modelID] = configured?.match(/^([^/]+)\/(.+)$/) ?? []
  return providerID && modelID ? { providerID, modelID } : undefined
}

/** Returns the default or first model of the first provider that has a usable one. */
export function firstUsableModel(input: {
  providers: readonly { id: string; models: Readonly<Record<string, { id: string }>> }[]
  defaults: Readonly<Record<string, string | undefined>>
  /** Considers only this provider, if the product has one of its own. */
  productProvider?: string | undefined
  isUsable: (model: ModelKey) => boolean
}) {
  return input.providers
    .filter((provider) => !input.productProvider || provider.id === input.productProvider)
    .flatMap(({ id: providerID, models }) =>
      [input.defaults[providerID], Object.values(models)[0]?.id].flatMap((modelID) =>
        modelID ? [{ providerID, modelID }] : []
      )
    )
    .find((model) => input.isUsable(model))
}

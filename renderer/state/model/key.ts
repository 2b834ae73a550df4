export interface ModelKey {
  providerID: string
  modelID: string
}

export const sameModel = (a: ModelKey, b: ModelKey) => a.providerID === b.providerID && a.modelID === b.modelID

export const keyOfModel = (model: { id: string; provider: { id: string } }): ModelKey => ({
  providerID: model.provider.id,
  modelID: model.id
})

/** The catalogue's own default holds once it has said one, even "none"; until then the configured "provider/model". */
export function resolveDefaultModel(current: ModelKey | null | undefined, configured: string | undefined) {
  if (current !== undefined) return current ?? undefined
  const [, providerID, modelID] = configured?.match(/^([^/]+)\/(.+)$/) ?? []
  return providerID && modelID ? { providerID, modelID } : undefined
}

/** The last resort: the first provider whose default model, or else first model, can be used. */
export function firstUsableModel(input: {
  providers: readonly { id: string; models: Readonly<Record<string, { id: string }>> }[]
  defaults: Readonly<Record<string, string | undefined>>
  /** The only provider to consider, where the product has one of its own. */
  only?: string | undefined
  usable: (model: ModelKey) => boolean
}) {
  return input.providers
    .filter((provider) => !input.only || provider.id === input.only)
    .flatMap(({ id: providerID, models }) =>
      [input.defaults[providerID], Object.values(models)[0]?.id].flatMap((modelID) =>
        modelID ? [{ providerID, modelID }] : []
      )
    )
    .find((model) => input.usable(model))
}

/** The item `direction` places from `index`, around both ends. From -1, which is none, forwards gives the first. */
export const stepAround = <T>(items: readonly T[], index: number, direction: 1 | -1) =>
  index < 0 ? items.at(direction === 1 ? 0 : -1) : items.at((index + direction) % items.length)

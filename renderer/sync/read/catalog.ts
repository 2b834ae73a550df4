import type { ModelRef } from "#common/records/message.ts"
import type { ProviderInfo, ProviderList } from "#common/records/provider.ts"

/** The providers and their models, without deprecated models. Immutable: each reload creates a new one. */
export interface ProviderCatalog extends Omit<ProviderList, "all"> {
  readonly all: ReadonlyMap<string, ProviderInfo>
  /** Only set by second-generation servers. */
  readonly defaultModel?: ModelRef | null
}

export const emptyCatalog = (): ProviderCatalog => ({ all: new Map(), connected: [], default: {} })

export function normalizeProviderList(list: ProviderList): ProviderCatalog {
  const withoutDeprecated = (provider: ProviderInfo) => ({
    ...provider,
    models: Object.fromEntries(Object.entries(provider.models).filter(([, model]) => model.status !== "deprecated"))
  })
  return { ...list, all: new Map(list.all.map((provider) => [provider.id, withoutDeprecated(provider)])) }
}

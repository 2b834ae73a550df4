import type { ModelRef } from "#common/message.ts"
import type { ProviderInfo, ProviderList } from "#common/provider.ts"

/** The providers and their models, without deprecated ones. Never changed in place: a reload gives a new one. */
export interface ProviderCatalog extends Omit<ProviderList, "all"> {
  readonly all: ReadonlyMap<string, ProviderInfo>
  /** Only second-generation servers name one. */
  readonly defaultModel?: ModelRef | null
}

export const emptyCatalog = (): ProviderCatalog => ({ all: new Map(), connected: [], default: {} })

export function normalizeProviderList(list: ProviderList): ProviderCatalog {
  const current = (provider: ProviderInfo) => ({
    ...provider,
    models: Object.fromEntries(Object.entries(provider.models).filter(([, model]) => model.status !== "deprecated"))
  })
  return { ...list, all: new Map(list.all.map((provider) => [provider.id, current(provider)])) }
}

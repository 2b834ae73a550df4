// Decides which models the pickers offer, and in which order.

import { createMemo } from "solid-js"
import { compareNames } from "#common/file-name/name-order.ts"
import { isChatModel } from "#common/provider/model-use.ts"
import { needsKey, presets } from "#renderer/dialogs/provider/presets.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { ListedModel } from "#renderer/state/model/models.ts"
import { isFreeKestruneModel } from "#renderer/state/model/providers.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"

interface ModelGroup {
  /** The provider's id. */
  category: string
  items: ListedModel[]
}

/** A product with its own provider offers the agent service's free models only if they are configured. */
export function useSelectableModels(selection: { list: () => readonly ListedModel[] }) {
  const sync = useServerSync()
  const { modelPickerProvider } = usePlatform()
  const hidesFreeModels = () => modelPickerProvider && !("kestrune" in (sync().data.config.provider ?? {}))
  const models = createMemo(() =>
    selection
      .list()
      .filter(
        ({ id, provider, cost }) => isChatModel(id) && !(hidesFreeModels() && isFreeKestruneModel(provider.id, cost))
      )
  )
  return models
}

export const compareModels = (a: ListedModel, b: ListedModel) => compareNames(a.name, b.name)

/** Ranks the primary provider first, then the well-known services in their order, then all others as equals. */
export function providerRank(id: string, primary: string | undefined) {
  const order = [primary, ...presets.filter(needsKey).map((preset) => preset.id)]
  return order.includes(id) ? order.indexOf(id) : order.length
}

export function groupModels(models: readonly ListedModel[], primary: string | undefined): ModelGroup[] {
  const nameOf = (group: ModelGroup) => group.items[0]?.provider.name ?? ""
  return [...Map.groupBy(models, (model) => model.provider.id)]
    .map(([category, items]) => ({ category, items: items.sort(compareModels) }))
    .sort(
      (a, b) =>
        providerRank(a.category, primary) - providerRank(b.category, primary) || compareNames(nameOf(a), nameOf(b))
    )
}

/** Whether every word occurs. Ignores case, width and punctuation, so "gpt4" finds "GPT-4o". */
export function matchesModelSearch(search: string, model: ListedModel) {
  const normalize = (text: string) =>
    text
      .normalize("NFKC")
      .toLowerCase()
      .replace(/[\s\p{P}]/gu, "")
  const texts = [model.name, model.id, model.provider.name].map(normalize)
  return search.split(/\s+/).every((word) => texts.some((text) => text.includes(normalize(word))))
}

// Determines the model and variant of the next prompt. The caller stores the user's choice, in a session or a draft.

import { type Accessor, batch, createMemo } from "solid-js"
import type { AgentInfo } from "#common/records/agent.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { firstUsableModel, type ModelKey, resolveDefaultModel, toModelKey } from "#renderer/state/model/key.ts"
import { useModels } from "#renderer/state/model/models.ts"
import { isFreeKestruneModel, useProviders } from "#renderer/state/model/providers.ts"
import { cycleModelVariant, getConfiguredAgentVariant, resolveModelVariant } from "#renderer/state/model/variant.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

export type ModelSelection = ReturnType<typeof createModelSelection>

export interface ModelChoice {
  model?: ModelKey | undefined
  /** Null if the user has chosen no variant. */
  variant?: string | null | undefined
}

interface ModelSelectionInput {
  agent: Accessor<Pick<AgentInfo, "model" | "variant"> | undefined>
  choice: Accessor<ModelChoice | undefined>
  write: (choice: ModelChoice) => void
  /** The models to use if the user hasn't chosen one, best first. The defaults come after them. */
  preferred: (lastSent: ModelKey | undefined) => readonly (ModelKey | undefined)[]
}

export function createModelSelection(input: ModelSelectionInput) {
  const models = useModels()
  const sdk = useSDK()
  const { isUsable, defaults } = useModelDefaults()

  function lastSent() {
    const model = sdk().lastSentModel.current()
    return model && !models.hidden(model) ? model : undefined
  }

  const current = createMemo(() => {
    const candidates = [input.choice()?.model, ...input.preferred(lastSent()), ...defaults()]
    const key = candidates.find((key) => key && isUsable(key))
    return key && models.find(key)
  })
  const currentKey = () => {
    const model = current()
    return model && toModelKey(model)
  }

  function set(key: ModelKey | undefined, options: { recent?: boolean } = {}) {
    const model = key && { providerID: key.providerID, modelID: key.modelID }
    batch(() => {
      input.write({ model, variant: selected() })
      if (model && options.recent) models.recent.push(model)
    })
  }

  const variants = () => Object.keys(current()?.variants ?? {})
  const selected = () => input.choice()?.variant
  const variantChoice = () => ({ variants: variants(), selected: selected(), configured: configuredVariant() })

  function configuredVariant() {
    const key = currentKey()
    return getConfiguredAgentVariant({ agent: input.agent(), model: key && { ...key, variants: current()?.variants } })
  }

  function currentVariant() {
    const key = currentKey()
    return resolveModelVariant({ ...variantChoice(), remembered: key && models.variant.get(key) })
  }

  function setVariant(name: string | undefined) {
    const model = currentKey()
    if (!model) return
    batch(() => {
      input.write({ model, variant: name ?? null })
      models.variant.set(model, name)
    })
  }

  /** Selects the variant after the shown one, even if that one is only remembered. */
  function cycleVariant() {
    const choice = variantChoice()
    if (choice.variants.length === 0) return
    const shownVariant = choice.selected === undefined && !choice.configured ? currentVariant() : choice.selected
    setVariant(cycleModelVariant({ ...choice, selected: shownVariant }))
  }

  return {
    ready: models.ready,
    list: models.list,
    visible: models.visible,
    setVisibility: models.setVisibility,
    current,
    set,
    variant: { list: variants, selected, current: currentVariant, set: setVariant, cycle: cycleVariant }
  }
}

/** The fallbacks: the configured model, the most recent one, and the first usable one. */
function useModelDefaults() {
  const models = useModels()
  const sdk = useSDK()
  const sync = useSync()
  const { modelPickerProvider: productProvider } = usePlatform()
  const providers = useProviders(() => sdk().directory)

  /**
   * If the product has a provider of its own, the free models of the agent service are usable only if they are
   * configured.
   */
  function isUsable(key: ModelKey) {
    const model = models.find(key)
    if (!model) return false
    return (
      !productProvider ||
      !isFreeKestruneModel(key.providerID, model.cost) ||
      "kestrune" in (sync().data.config.provider ?? {})
    )
  }

  const defaults = createMemo(() => [
    resolveDefaultModel(providers.defaultModel(), sync().data.config.model),
    models.recent.list().find((key) => (!productProvider || key.providerID === productProvider) && isUsable(key)),
    firstUsableModel({ providers: providers.connected(), defaults: providers.default(), productProvider, isUsable })
  ])

  return { isUsable, defaults }
}

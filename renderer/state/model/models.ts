import { type Accessor, createMemo, untrack } from "solid-js"
import { isRecord } from "#common/json.ts"
import type { ProviderInfo, ProviderModel } from "#common/records/provider.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { type ModelKey, modelKeyText, sameModel, toModelKey } from "#renderer/state/model/key.ts"
import { modelsShownByDefault } from "#renderer/state/model/latest.ts"
import { modelName } from "#renderer/state/model/model-name.ts"
import { useProviders } from "#renderer/state/model/providers.ts"

const RECENT_LIMIT = 5

export interface ListedModel extends ProviderModel {
  readonly provider: ProviderInfo
  /** Whether the catalogue marks the model as "(latest)", which is removed from its name. */
  readonly latest: boolean
}

interface Preferences {
  /** The lists of several windows are merged by `id`. */
  user: (ModelKey & { id: string; visibility: "show" | "hide" })[]
  recent: ModelKey[]
  variant: Record<string, string | undefined>
}

export type Models = ReturnType<typeof createModels>

export const { provider: ModelsProvider, use: useModels } = createSimpleContext({
  name: "Models",
  init: createModels,
  gate: false
})

function createModels(props: { directory?: Accessor<string | undefined> | undefined }) {
  const providers = useProviders(untrack(() => props.directory))
  const [preferences, update, ready] = persisted<Preferences>(
    Persist.shared({ ...Persist.global("model", ["model.v1"]), migrate }),
    { user: [], recent: [], variant: {} }
  )

  const list = createMemo(() =>
    providers
      .connected()
      .flatMap((provider) => Object.values(provider.models).map((model) => toListedModel(model, provider)))
  )
  const byID = createMemo(() => new Map(list().map((model) => [modelKeyText(toModelKey(model)), model])))
  const defaults = createMemo(() => modelsShownByDefault(list()))
  const chosenVisibility = createMemo(() => new Map(preferences.user.map((entry) => [entry.id, entry.visibility])))
  const find = (key: ModelKey) => byID().get(modelKeyText(key))

  function visible(key: ModelKey) {
    const choice = chosenVisibility().get(modelKeyText(key))
    const model = find(key)
    return choice ? choice === "show" : !model || defaults().has(model)
  }

  function setVisibility({ providerID, modelID }: ModelKey, shown: boolean) {
    const id = modelKeyText({ providerID, modelID })
    const visibility = shown ? "show" : "hide"
    update(({ user }) => {
      const existing = user.find((entry) => entry.id === id)
      if (existing) existing.visibility = visibility
      else user.push({ id, providerID, modelID, visibility })
    })
  }

  function push({ providerID, modelID }: ModelKey) {
    update((draft) => {
      const others = draft.recent.filter((other) => !sameModel(other, { providerID, modelID }))
      draft.recent = [{ providerID, modelID }, ...others].slice(0, RECENT_LIMIT)
    })
  }

  return {
    ready,
    list,
    find,
    visible,
    hidden: (key: ModelKey) => chosenVisibility().get(modelKeyText(key)) === "hide",
    setVisibility,
    recent: { list: (): readonly ModelKey[] => preferences.recent, push },
    variant: {
      get: (key: ModelKey) => preferences.variant[variantKey(key)],
      set: (key: ModelKey, name: string | undefined) => update((draft) => (draft.variant[variantKey(key)] = name))
    }
  }
}

const toListedModel = (model: ProviderModel, provider: ProviderInfo): ListedModel => ({
  ...model,
  provider,
  name: modelName(model.name),
  latest: model.name.includes("(latest)")
})

const variantKey = ({ providerID, modelID }: ModelKey) => `${providerID}/${modelID}`

/** Adds an id to entries of older versions. */
function migrate(stored: unknown) {
  if (!isRecord(stored)) return stored
  const user = entriesIn(stored["user"]).map((entry) => ({ id: modelKeyText(entry), ...entry }))
  return { ...stored, user, recent: entriesIn(stored["recent"]) }
}

const entriesIn = (list: unknown) => (Array.isArray(list) ? list.filter(isModelKey) : [])

const isModelKey = (value: unknown): value is ModelKey =>
  isRecord(value) && typeof value["providerID"] === "string" && typeof value["modelID"] === "string"

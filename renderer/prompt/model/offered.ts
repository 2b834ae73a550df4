import { createMemo } from "solid-js"
import { useSelectableModels } from "#renderer/dialogs/model/selectable.ts"
import { modelKeyText, toModelKey } from "#renderer/state/model/key.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import type { ListedModel } from "#renderer/state/model/models.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"

export interface ModelPickerProps {
  /** Defaults to the session's own choice. */
  model?: ModelSelection | undefined
  /** If given, only this provider's models are offered. */
  provider?: string | undefined
}

export const modelKey = (model: ListedModel) => modelKeyText(toModelKey(model))

/** The models that the user has not hidden, and a function to choose one. */
export function useOfferedModels(props: ModelPickerProps) {
  const local = useLocal()
  const selection = () => props.model ?? local.model
  const selectable = useSelectableModels({ list: () => selection().list() })
  const models = createMemo(() =>
    selectable().filter(
      (model) => model.provider.id === (props.provider ?? model.provider.id) && selection().visible(toModelKey(model))
    )
  )
  const select = (model: ListedModel) => selection().set(toModelKey(model), { recent: true })
  return { selection, models, select }
}

import { type Accessor, createEffect, untrack } from "solid-js"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import type { PromptSession } from "#renderer/prompt/state/stored.ts"
import { keyOfModel, sameModel } from "#renderer/state/model/key.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"

/**
 * Stores a model choice in the prompt, because it would otherwise be lost with the page, and restores it from there.
 */
export function useStoredModel(unsaved: Accessor<ModelSelection | undefined>) {
  const prompt = usePrompt()
  let restored: PromptSession | undefined
  createEffect(() => {
    const [state, selection] = [prompt.capture(), unsaved()]
    if (!selection || !state.ready()) return
    if (restored !== state) untrack(() => restorePromptModel(state, selection))
    restored = state
    syncPromptModel(state, selection)
  })
}

function restorePromptModel(prompt: PromptState, selection: ModelSelection) {
  const stored = prompt.model.current()
  if (!stored || isChosen(prompt, selection)) return
  selection.set(stored)
  selection.variant.set(stored.variant ?? undefined)
}

function syncPromptModel(prompt: PromptState, selection: ModelSelection) {
  const model = selection.current()
  if (model && !isChosen(prompt, selection))
    prompt.model.set({ ...keyOfModel(model), variant: selection.variant.current() })
}

function isChosen(prompt: PromptState, selection: ModelSelection) {
  const [stored, model] = [prompt.model.current(), selection.current()]
  if (!stored || !model) return false
  return sameModel(stored, keyOfModel(model)) && (stored.variant ?? undefined) === selection.variant.current()
}

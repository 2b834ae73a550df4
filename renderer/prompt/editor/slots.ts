// What the frame around the pages adds to every composer. Without a frame none of it is drawn.

import {
  type Accessor,
  type Component,
  createContext,
  createEffect,
  createSignal,
  onCleanup,
  useContext
} from "solid-js"
import type { PromptInputV2Controller } from "#renderer/prompt/editor/use-controller.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

interface ComposerSlots {
  /** Stands before the send button. */
  quotaControl?: Component<{ controller: PromptInputV2Controller }>
  /** These stand behind the model's controls. While a request of the agent's has the composer's place, the first is with it. */
  approvalControl?: Component
  knowledgeControl?: Component
  /** Says why a request was left to the user. */
  approvalNote?: Component<{ requestID: string }>
}

const Context = createContext<ComposerSlots>({})

export const ComposerSlotsProvider = Context.Provider
export const useComposerSlots = () => useContext(Context)

/** Answers the `ref` of the element that the composer is to float over. */
export function createImmersiveAnchor(module: string, id: Accessor<string | undefined>, active: Accessor<boolean>) {
  const sidebar = useShellSidebar()
  const [anchor, setAnchor] = createSignal<HTMLElement>()
  createEffect(() => {
    const [dock, element, current] = [sidebar?.immersive, anchor(), id()]
    if (dock && element && current && active()) onCleanup(dock.register({ module, id: current, element }))
  })
  return (element: HTMLElement) => void setAnchor(element)
}

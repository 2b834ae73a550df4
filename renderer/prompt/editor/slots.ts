// Controls that the frame around the pages adds to every message box. Without a frame, there are none.

import {
  type Accessor,
  type Component,
  createContext,
  createEffect,
  createSignal,
  onCleanup,
  useContext
} from "solid-js"
import type { PromptController } from "#renderer/prompt/editor/use-controller.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

interface ComposerSlots {
  /** Shown before the send button. */
  quotaControl?: Component<{ controller: PromptController }>
  /** Shown after the model's controls. While a permission request replaces the message box, it shows the first one. */
  approvalControl?: Component
  knowledgeControl?: Component
  /** Explains why a request was left to the user. */
  approvalNote?: Component<{ requestID: string }>
}

const Context = createContext<ComposerSlots>({})

export const ComposerSlotsProvider = Context.Provider
export const useComposerSlots = () => useContext(Context)

/** Returns the `ref` for the element over which the message box can float. */
export function createImmersiveAnchor(module: string, id: Accessor<string | undefined>, active: Accessor<boolean>) {
  const sidebar = useShellSidebar()
  const [anchor, setAnchor] = createSignal<HTMLElement>()
  createEffect(() => {
    const dock = sidebar?.immersive
    const element = anchor()
    const current = id()
    if (dock && element && current && active()) onCleanup(dock.register({ module, id: current, element }))
  })
  return (element: HTMLElement) => void setAnchor(element)
}

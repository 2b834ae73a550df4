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
import type { PromptInputV2Controller } from "./use-controller.ts"

export interface ComposerSlots {
  /** Stands before the send button. */
  quotaControl?: Component<{ controller: PromptInputV2Controller }>
  /** Stands behind the model's controls. */
  approvalControl?: Component
  immersive?: ImmersiveDock
}

/** The mode in which the composer floats over a document. */
export interface ImmersiveDock {
  available: Accessor<boolean>
  enabled: Accessor<boolean>
  enter(): void
  setWorking(working: boolean): void
  /** Answers the function that ends the registration. */
  register(anchor: { module: string; id: string; element: HTMLElement }): () => void
}

const Context = createContext<ComposerSlots>({})

export const ComposerSlotsProvider = Context.Provider
export const useComposerSlots = () => useContext(Context)

/** Answers the `ref` of the element that the composer is to float over. */
export function createImmersiveAnchor(module: string, id: Accessor<string | undefined>, active: Accessor<boolean>) {
  const slots = useComposerSlots()
  const [anchor, setAnchor] = createSignal<HTMLElement>()
  createEffect(() => {
    const [dock, element, current] = [slots.immersive, anchor(), id()]
    if (dock && element && current && active()) onCleanup(dock.register({ module, id: current, element }))
  })
  return (element: HTMLElement) => void setAnchor(element)
}

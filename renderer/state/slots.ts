import type { Component, ParentComponent } from "solid-js"
import type { FileContent } from "#common/file.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"

/** What the entry of the page puts into views that it doesn't own. */
export interface InterfaceSlots {
  /** Stands above the composer of a new conversation, in place of the word mark. */
  newSessionHeader?: Component | undefined
  showChannel?: boolean | undefined
  /** Ends when the first launch has decided what to open; the root route opens nothing before. */
  startup?: Promise<void> | undefined
  /** Wraps the standard view of a file, which it gets as its children. */
  filePresentation?: ParentComponent<PresentedFile> | undefined
}

interface PresentedFile {
  path: string
  content: FileContent | undefined
  /** The name is shown already. */
  nameless?: boolean
  /** The caller has its own way to the source. */
  previewOnly?: boolean
  /** There is something to point at in the standard view. */
  wantsSource?: boolean
}

export const { provider: InterfaceSlotsProvider, use: useInterfaceSlots } = createSimpleContext({
  name: "InterfaceSlots",
  init: (props: InterfaceSlots): InterfaceSlots => props
})

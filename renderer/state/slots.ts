import type { Component, ParentComponent } from "solid-js"
import type { FileContent } from "#common/records/file.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"

/** Components that the application adds to the views of other folders. */
export interface InterfaceSlots {
  /** Shown above the composer of a new conversation instead of the default introduction. */
  newSessionHeader?: Component | undefined
  showChannel?: boolean | undefined
  /** Resolves when the first launch has decided what to open. The start route waits for it. */
  startup?: Promise<void> | undefined
  /** Wraps the standard view of a file, which it receives as children. */
  filePresentation?: ParentComponent<PresentedFile> | undefined
}

interface PresentedFile {
  path: string
  content: FileContent | undefined
  /** Hides the file name, because the caller shows it. */
  nameless?: boolean
  /** Hides the switch to the source, because the caller has one. */
  previewOnly?: boolean
  /** Shows the standard view, because it contains something to highlight. */
  wantsSource?: boolean
}

export const { provider: InterfaceSlotsProvider, use: useInterfaceSlots } = createSimpleContext({
  name: "InterfaceSlots",
  init: (props: InterfaceSlots): InterfaceSlots => props
})

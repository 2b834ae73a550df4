import { untrack } from "solid-js"
import { createSimpleContext } from "#renderer/kit/context.tsx"

/** What a conversation may ask of the workbench around it. Outside the workbench there is none. */
export interface ShellSidebar {
  /** False on a desktop without a signed-in account. */
  authorized(): boolean
  /** Empty while a session is open. */
  conversationDraftID(): string
  openSessionDocument(module: string, id: string): void
  /** A tab of the workbench shows it. */
  documentOpened(module: string, id: string): boolean
  /** Where the workbench draws its navigation. */
  toolsHost(): HTMLElement | undefined
  setToolsHost(element: HTMLElement | undefined): void
  immersive?: ImmersiveDock
}

/** The mode in which the composer floats over a document. */
export interface ImmersiveDock {
  available(): boolean
  enabled(): boolean
  enter(): void
  setWorking(working: boolean): void
  /** Answers the function that ends the registration. */
  register(anchor: { module: string; id: string; element: HTMLElement }): () => void
}

export const { provider: ShellSidebarProvider, useOptional: useShellSidebar } = createSimpleContext({
  name: "ShellSidebar",
  init: (props: { value: ShellSidebar }) => untrack(() => props.value)
})

import { untrack } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"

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
  actions(): ConversationActions
  setActions(actions: ConversationActions): void
  immersive?: ImmersiveDock
  /** Where the list of conversations is drawn. A closed sidebar in a narrow window has none. */
  host(): HTMLElement | undefined
  /** Where the application draws its title bar. */
  titlebarHost(): HTMLElement | undefined
  /** Backend and user of the account; empty while there is none. */
  identity(): string
  /** Of the conversation that is open. */
  directory(): string
  expanded(): boolean
  /** It lies over the page. */
  modal(): boolean
  toggle(): void
  close(): void
  /** Brings the conversation into view. */
  reveal(): void
  /** A directory stands for its next conversation, which has no draft of its own in the classic design. */
  showConversation(target?: { sessionID: string } | { draftID: string } | { directory: string }): void
  /** A panel of the workbench stands beside the conversation. */
  panelOpen(): boolean
  hidePanel(): void
  /** The conversation tells of its own side panel, for which the sidebar gives way in a narrow window. */
  setSidePanelOpen(open: boolean): void
  /** The page tells that it lists the conversations itself. The sidebar gives way for that time, unless the user opens it. */
  setConversationsListed(listed: boolean): void
  /** There is a documents home to open. */
  documentsOffered(): boolean
  documentsActive(): boolean
  openDocuments(filter?: "all" | "word" | "latex"): void
}

/** What the open conversation offers to the workbench's navigation and account menu. */
export interface ConversationActions {
  /** Answers the function that runs the command, while it can be run. */
  hostTool?(id: "terminal.toggle" | "review.changes" | "settings.open"): (() => void) | undefined
  showTerminal?(): boolean
  isTerminalOpen?(): boolean
  showChanges?(): boolean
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

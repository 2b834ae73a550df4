import { untrack } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"

/** The interface of the workbench to the conversation pages. Undefined outside of the workbench. */
export interface ShellSidebar {
  /** False on the desktop if no account is signed in. */
  authorized(): boolean
  /** True while the user signs in or out, when the server restarts. */
  switchesAccount(): boolean
  /** The id of the open draft. Empty while a session is open. */
  conversationDraftID(): string
  openSessionDocument(module: string, id: string): void
  /** Whether a tab of the workbench shows the document. */
  documentOpened(module: string, id: string): boolean
  /** The element into which the workbench renders its navigation. */
  toolsHost(): HTMLElement | undefined
  setToolsHost(element: HTMLElement | undefined): void
  actions(): ConversationActions
  setActions(actions: ConversationActions): void
  immersive?: ImmersiveDock
  /** The element for the list of conversations. Undefined while the sidebar is closed in a narrow window. */
  host(): HTMLElement | undefined
  /** The element for the application's title bar. */
  titlebarHost(): HTMLElement | undefined
  /** Identifies the backend and user of the account. Empty without an account. */
  identity(): string
  /** The directory of the open conversation. */
  directory(): string
  expanded(): boolean
  /** Whether the sidebar covers the page. */
  modal(): boolean
  toggle(): void
  close(): void
  /** Shows the conversation if something covers it. */
  reveal(): void
  /** Shows a conversation in place of the documents, also if it opens later. */
  showConversation(target?: { sessionID: string } | { draftID: string }): void
  /** Whether a panel of the workbench is open beside the conversation. */
  panelOpen(): boolean
  hidePanel(): void
  /** Closes the panel's tab that has the keyboard. Returns false if the keyboard is elsewhere. */
  closeFocusedTab(): boolean
  /** Reports whether the conversation's own side panel is open. In a narrow window, the sidebar then closes. */
  setSidePanelOpen(open: boolean): void
  /** Reports whether the page lists the conversations itself. The sidebar is then closed, unless the user opens it. */
  setConversationsListed(listed: boolean): void
  /** Whether there is a page with all documents. */
  documentsOffered(): boolean
  documentsActive(): boolean
  openDocuments(filter?: "all" | "word" | "latex"): void
}

/** The functions of the open conversation for the workbench's navigation and account menu. */
export interface ConversationActions {
  /** Returns a function that runs the command. Undefined if the command is not available. */
  hostTool?(id: "terminal.toggle" | "review.changes" | "settings.open"): (() => void) | undefined
  showTerminal?(): boolean
  isTerminalOpen?(): boolean
  showChanges?(): boolean
  /**
   * Whether an answer is running on the account's own server, which stops when the account signs out. Undefined until
   * that is known.
   */
  isAnswering?(): boolean | undefined
}

/** The mode in which the composer floats over a document. */
export interface ImmersiveDock {
  available(): boolean
  enabled(): boolean
  /** Whether there is room for the message box, and the user has not collapsed it. */
  expanded(): boolean
  enter(): void
  setWorking(working: boolean): void
  /** Returns a function that removes the registration. */
  register(anchor: { module: string; id: string; element: HTMLElement }): () => void
}

export const { provider: ShellSidebarProvider, useOptional: useShellSidebar } = createSimpleContext({
  name: "ShellSidebar",
  init: (props: { value: ShellSidebar }) => untrack(() => props.value)
})

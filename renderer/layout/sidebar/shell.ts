// The workbench's sidebar: its size, and what the views inside the workbench may ask of the shell around them.

import { createSignal } from "solid-js"
import type { ImmersiveDock, ShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { createSidebarState } from "./state.ts"
import { createSidebarWidth, SHELL_MOBILE_WIDTH } from "./width.ts"

const OPEN_KEY = "quorvel.sidebar.open"
const OPEN_FROM_WIDTH = 1100

/** What the sidebar needs of the workbench's controller. */
export interface SidebarShell {
  /** Absent outside the desktop. */
  native: object | undefined
  immersive: ImmersiveDock
  language: { locale(): string }
  state: {
    panel: string | null
    projectDirectory: string
    conversationDraftID: string
    account: { backend: string; userID: string } | null
  }
  setState(change: { dockCollapsed: boolean }): void
  openDocuments(filter?: string): void
  openSessionDocument(document: { module: string; id: string }): void
  sessionDocumentTab(document: { module: string; id: string }): object | undefined
  showConversation(target?: { sessionID: string } | { draftID: string }): void
}

/** What the open conversation offers to the workbench's navigation. */
export interface ConversationActions {
  hostTool?: (id: string) => void
  showTerminal?: () => void
}

/** Goes to `ShellSidebarProvider`, and its `ui` to `SidebarProvider`. */
export function createShellSidebar<Shell extends SidebarShell>(shell: Shell) {
  const ui = createSidebarState({
    defaultOpen: innerWidth >= OPEN_FROM_WIDTH,
    mobileBreakpoint: SHELL_MOBILE_WIDTH,
    storageKey: OPEN_KEY
  })
  const [host, setHost] = createSignal<HTMLElement>()
  const [toolsHost, setToolsHost] = createSignal<HTMLElement>()
  const [actions, setActions] = createSignal<ConversationActions>({})

  const forConversations: ShellSidebar = {
    authorized: () => !shell.native || shell.state.account !== null,
    conversationDraftID: () => shell.state.conversationDraftID,
    openSessionDocument: (module, id) => shell.openSessionDocument({ module, id }),
    documentOpened: (module, id) => shell.sessionDocumentTab({ module, id }) !== undefined,
    toolsHost,
    setToolsHost
  }

  return {
    ...forConversations,
    ...createSidebarWidth(),
    ui,
    expanded: ui.open,
    modal: () => ui.isMobile() && ui.open(),
    toggle: ui.toggle,
    close: () => ui.setOpen(false),
    /** Brings the conversation into view. */
    reveal() {
      shell.setState({ dockCollapsed: false })
      if (ui.isMobile()) ui.setOpen(false)
    },
    host,
    setHost,
    actions,
    setActions,
    get bridge(): Shell["native"] {
      return shell.native
    },
    immersive: shell.immersive,
    locale: () => shell.language.locale(),
    directory: () => shell.state.projectDirectory,
    documentsActive: () => shell.state.panel === "documents",
    identity: () => (shell.state.account ? `${shell.state.account.backend}:${shell.state.account.userID}` : ""),
    openDocuments: (filter?: string) => shell.openDocuments(filter),
    showConversation: (target?: Parameters<SidebarShell["showConversation"]>[0]) => shell.showConversation(target)
  }
}

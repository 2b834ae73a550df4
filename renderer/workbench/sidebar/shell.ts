// The workbench's sidebar: its size, and the API of the shell for views inside the workbench.

import { createMemo, createSignal } from "solid-js"
import { createSidebarState } from "#renderer/kit/panel/sidebar/sidebar-state.ts"
import { createWindowWidth } from "#renderer/kit/window-width.ts"
import type { ConversationActions, ShellSidebar } from "#renderer/state/shell-sidebar.ts"
import type { Shell } from "#renderer/workbench/shell/shell-controller.ts"
import { createSidebarWidth, SHELL_MOBILE_WIDTH } from "#renderer/workbench/sidebar/width.ts"
import { closeFocusedTab } from "#renderer/workbench/tabs/focus.ts"

const OPEN_KEY = "quorvel.sidebar.open"
/** The width that the sidebar, the conversation and a panel need together. */
const WIDTH_FOR_ALL = 1100
/** Larger, because a LaTeX project shows its source and its PDF side by side. */
const WIDTH_FOR_ALL_WITH_LATEX = 1480

export type WorkbenchSidebar = ReturnType<typeof createShellSidebar>

/** Pass the result to `ShellSidebarProvider`, and its `ui` to `SidebarProvider`. */
export function createShellSidebar(shell: Shell, documentsOffered: () => boolean) {
  const windowWidth = createWindowWidth()
  // After a sign-in, the page may load before the small welcome window has been enlarged.
  const hasBeenWide = createMemo<boolean>((before) => before || windowWidth() >= WIDTH_FOR_ALL, false)
  const [isSidePanelOpen, setSidePanelOpen] = createSignal(false)
  const [areConversationsListed, setConversationsListed] = createSignal(false)
  // The documents home replaces the conversation, and thus needs no more room.
  const isSplit = () => isSidePanelOpen() || (shell.state.panel !== null && shell.state.panel !== "documents")
  const neededWidth = () => (shell.state.panel === "latex" ? WIDTH_FOR_ALL_WITH_LATEX : WIDTH_FOR_ALL)
  const ui = createSidebarState({
    get crowded() {
      return areConversationsListed() || (isSplit() && windowWidth() < neededWidth())
    },
    get defaultOpen() {
      return hasBeenWide()
    },
    mobileBreakpoint: SHELL_MOBILE_WIDTH,
    storageKey: OPEN_KEY
  })
  const [host, setHost] = createSignal<HTMLElement>()
  const [titlebarHost, setTitlebarHost] = createSignal<HTMLElement>()
  const [toolsHost, setToolsHost] = createSignal<HTMLElement>()
  const [actions, setActions] = createSignal<ConversationActions>({})
  const closeIfMobile = () => ui.isMobile() && ui.setOpen(false)

  const shellSidebar: ShellSidebar = {
    authorized: () => !shell.native || shell.state.account !== null,
    switchesAccount: () => shell.state.busy,
    identity: () => (shell.state.account ? `${shell.state.account.backend}:${shell.state.account.userID}` : ""),
    directory: () => shell.state.projectDirectory,
    conversationDraftID: () => shell.state.conversationDraftID,
    openSessionDocument: (module, id) => shell.openSessionDocument({ module, id }),
    documentOpened: (module, id) => shell.sessionDocumentTab({ module, id }) !== undefined,
    showConversation: shell.showConversation,
    panelOpen: () => shell.state.panel !== null,
    documentsOffered,
    documentsActive: () => shell.state.panel === "documents",
    openDocuments(filter) {
      shell.openDocuments(filter)
      closeIfMobile()
    },
    expanded: ui.open,
    modal: () => ui.isMobile() && ui.open(),
    toggle: ui.toggle,
    close: () => ui.setOpen(false),
    hidePanel: shell.hidePanel,
    closeFocusedTab,
    setSidePanelOpen,
    setConversationsListed,
    reveal() {
      shell.setState({ dockCollapsed: false })
      shell.immersive.expand()
      closeIfMobile()
    },
    immersive: shell.immersive,
    host,
    titlebarHost,
    toolsHost,
    setToolsHost,
    actions,
    setActions
  }

  return { ...shellSidebar, ...createSidebarWidth(), ui, setHost, setTitlebarHost }
}

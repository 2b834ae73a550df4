// The workbench's sidebar: its size, and what the views inside the workbench may ask of the shell around them.

import { createMemo, createSignal } from "solid-js"
import { createSidebarState } from "#renderer/kit/panel/sidebar/sidebar-state.ts"
import { createWindowWidth } from "#renderer/kit/window-width.ts"
import type { ConversationActions, ShellSidebar } from "#renderer/state/shell-sidebar.ts"
import type { Shell } from "#renderer/workbench/shell/shell-controller.ts"
import { createSidebarWidth, SHELL_MOBILE_WIDTH } from "#renderer/workbench/sidebar/width.ts"

const OPEN_KEY = "quorvel.sidebar.open"
/** The sidebar, the conversation and a panel beside it need this much. */
const WIDTH_FOR_ALL = 1100
/** A LaTeX project shows its source and its PDF side by side. */
const WIDTH_FOR_ALL_WITH_LATEX = 1480

export type WorkbenchSidebar = ReturnType<typeof createShellSidebar>

/** Goes to `ShellSidebarProvider`, and its `ui` to `SidebarProvider`. */
export function createShellSidebar(shell: Shell, documentsOffered: () => boolean) {
  const windowWidth = createWindowWidth()
  // After a sign-in the page may load before the welcome screen's small window has grown.
  const hasBeenWide = createMemo<boolean>((before) => before || windowWidth() >= WIDTH_FOR_ALL, false)
  const [isSidePanelOpen, setSidePanelOpen] = createSignal(false)
  const [areConversationsListed, setConversationsListed] = createSignal(false)
  // The documents home takes the conversation's place, and so needs no more room.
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
  const uncover = () => ui.isMobile() && ui.setOpen(false)

  const forPages: ShellSidebar = {
    authorized: () => !shell.native || shell.state.account !== null,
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
      uncover()
    },
    expanded: ui.open,
    modal: () => ui.isMobile() && ui.open(),
    toggle: ui.toggle,
    close: () => ui.setOpen(false),
    hidePanel: shell.hidePanel,
    setSidePanelOpen,
    setConversationsListed,
    reveal() {
      shell.setState({ dockCollapsed: false })
      shell.immersive.unfold()
      uncover()
    },
    immersive: shell.immersive,
    host,
    titlebarHost,
    toolsHost,
    setToolsHost,
    actions,
    setActions
  }

  return { ...forPages, ...createSidebarWidth(), ui, setHost, setTitlebarHost }
}

// The actions of the workbench's controls on the panel and on the conversation beside it.

import { batch } from "solid-js"
import type { ToolModule } from "#renderer/platform/event/tool.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { lambrekDocumentType } from "#renderer/session/documents/document.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import {
  type DocumentFilter,
  isWorkbenchModuleID,
  isWorkspaceModule,
  type Page,
  type Panel,
  type UtilityPanel,
  type WorkspaceModule
} from "#renderer/workbench/shell/modules.ts"
import { clampDock, clampKnowledge, dockDefault, knowledgeDefault } from "#renderer/workbench/shell/state/layout.ts"
import {
  revealPatch,
  runningActivity,
  type ShellState,
  type ShellStore
} from "#renderer/workbench/shell/state/shell-state.ts"
import { focusPanel } from "#renderer/workbench/tabs/focus.ts"
import type { WorkspaceTabStore } from "#renderer/workbench/tabs/workspace-tab-store.ts"
import { currentModuleName } from "#renderer/workbench/tabs/workspace-tab.ts"

/**
 * `module` is any string here. It goes through `currentModuleName` and a type guard before it is
 * used.
 */
interface LinkedDocument {
  module: string
  id: string
  docType?: string | undefined
}

/**
 * `showPanel` and `openPanel` are the base of most ways to a panel and ask for an account first.
 * Modules that open as tabs go to `workspace` instead, and the store is then not changed here.
 */
export function createPanelActions(options: {
  store: ShellStore
  workspace: WorkspaceTabStore
  native: ShellBridge | undefined
  ensureSignedIn: () => boolean
  cancelNavigation: () => void
}) {
  const { workspace, native, ensureSignedIn } = options
  const { state, setState } = options.store
  const hideProduct = () => void native?.hide().catch(logFailure("hide the product view"))

  /** Leaves the keyboard where it is. */
  function showPanel(panel: Panel, more?: Partial<ShellState>) {
    // Without an account this starts the sign-in and leaves the panel unchanged. `more` comes
    // last, so it can replace the values before it.
    if (ensureSignedIn()) setState({ ...revealPatch(true), panel, panelDetail: null, ...more })
  }

  function openPanel(panel: Panel, more?: Partial<ShellState>) {
    showPanel(panel, more)
    // The focus moves in a microtask, after the current code and any batch around it have
    // finished, so the new panel can be drawn first.
    queueMicrotask(focusPanel)
  }

  function hidePanel() {
    setState({ page: "code", panel: null, panelDetail: null, dockCollapsed: false })
    hideProduct()
  }

  /** Unlike `hidePanel`, this also prevents the tool call that opened the panel from opening it again. */
  function closePanel() {
    // The browser panel is never dismissed, and a panel without an operation id adds nothing to
    // the list.
    const dismissedID = state.panel && state.panel !== "browser" ? state.panelOperationID : null
    // The set prevents duplicates: closing "b" after "a" gives ["a", "b"], and closing "a" again
    // changes nothing. The copy keeps the array in the store from being modified in place.
    const dismissedPanels = dismissedID ? [...new Set(state.dismissedPanels).add(dismissedID)] : state.dismissedPanels
    setState({ page: "code", panel: null, panelDetail: null, dismissedPanels })
    hideProduct()
  }

  function activateUtility(panel: UtilityPanel) {
    // The question and knowledge panels display `panelDetail`, so switching to them must not clear
    // it.
    const showsResults = panel === "question" || panel === "knowledge"
    setState({ ...revealPatch(true), panel, ...(!showsResults && { panelDetail: null }) })
  }

  function closeUtility(panel: UtilityPanel) {
    batch(() => {
      // The tab has to leave the list first, or the search for the next tab below could find the
      // one being closed.
      const utilityTabs = state.utilityTabs.filter((other) => other !== panel)
      setState({
        utilityTabs,
        ...(panel === "knowledge" && { keepsKnowledge: false }),
        ...(panel === "files" && { openFile: "" })
      })
      // Closing a tab in the background changes neither the panel nor the result it shows.
      if (state.panel !== panel) return
      // The result belongs to the tab that is being closed.
      setState({ panelDetail: null })
      // The last utility tab comes first, then the last document, then the bare conversation.
      // Closing "documents" in ["files", "documents"] shows "files".
      const utility = state.utilityTabs.at(-1)
      const document = workspace.visibleTabs().at(-1)
      if (utility) activateUtility(utility)
      else if (document) workspace.activate(document.id)
      else hidePanel()
    })
  }

  function openDocuments(documentFilter: DocumentFilter = "all") {
    if (!ensureSignedIn()) return
    // This follows the sign-in check, so a refused call leaves a running navigation alone.
    options.cancelNavigation()
    openPanel("documents", { documentFilter })
    void native?.workspaceTabs?.hide().catch(logFailure("hide the views of the tabs"))
    hideProduct()
  }

  function select(page: Page) {
    // Choosing a page lifts the dismissal of the operation shown last, so its tool call can open
    // the panel again.
    setState({ dismissedPanels: state.dismissedPanels.filter((id) => id !== state.panelOperationID) })
    if (!ensureSignedIn()) return
    if (isWorkspaceModule(page) && opensAsTab(page, native)) return workspace.selectModule(page)
    // A page such as "knowledge" has no workspace panel, so `panel` becomes null. An activity that
    // is done is dropped, and one under way stays.
    setState({
      page,
      panel: isWorkspaceModule(page) ? page : null,
      panelDetail: null,
      activity: runningActivity(state)
    })
  }

  function openProject({ module, id, docType }: LinkedDocument & { module: ToolModule }) {
    if (isWorkspaceModule(module) && opensAsTab(module, native)) {
      workspace.open({ module, targetID: id, docType: lambrekDocumentType(docType) })
      return queueMicrotask(focusPanel)
    }
    // LaTeX doesn't get here, because it opens as a tab even without a host. The higher revision
    // makes opening the same writing document again a visible change.
    openPanel(module, {
      ...(module === "writing" && { writingDocumentID: id, writingRevision: state.writingRevision + 1 }),
      ...(module === "review" && { reviewProjectID: id })
    })
  }

  function openSessionDocument({ module: name, id, docType }: LinkedDocument) {
    const module = currentModuleName(name)
    // "code" is a valid page but has no project to open, so it is excluded.
    if (ensureSignedIn() && isWorkbenchModuleID(module) && module !== "code") openProject({ module, id, docType })
  }

  function sessionDocumentTab({ module: name, id }: LinkedDocument) {
    const module = currentModuleName(name)
    return isWorkspaceModule(module) ? workspace.find({ module, targetID: id }) : undefined
  }

  function focusActivity() {
    const module = state.activity?.module
    // With several tabs of the module, the last visible one wins. Without an activity no branch
    // applies and nothing happens.
    const tab = workspace.visibleTabs().findLast((tab) => tab.module === module)
    if (tab) workspace.activate(tab.id)
    else if (module && opensAsTab(module, native)) workspace.selectModule(module)
    else if (module) openPanel(module)
  }

  return {
    showPanel,
    openPanel,
    hidePanel,
    closePanel,
    activateUtility,
    closeUtility,
    openDocuments,
    openBrowser: () => openPanel("browser"),
    select,
    openProject,
    openSessionDocument,
    sessionDocumentTab,
    focusActivity
  }
}

export const createDockActions = ({ state, setState }: ShellStore) => ({
  toggleDock: () => setState({ dockCollapsed: !state.dockCollapsed }),
  resetLayout: () => setState({ dockCollapsed: false, dock: dockDefault, knowledgeWidth: knowledgeDefault }),
  // In a workbench 1200 wide, a width of 900 becomes 720, which leaves 480 for the panel. In one
  // 700 wide the result is the minimum of 360.
  resizeDock: (width: number, workbenchWidth: number) => setState({ dock: clampDock(width, workbenchWidth) }),
  resizeKnowledge: (width: number, workbenchWidth: number) =>
    setState({ knowledgeWidth: clampKnowledge(width, workbenchWidth) })
})

/** LaTeX tabs are drawn by this page. Other documents are native views, which need a host to be tabs. */
export const opensAsTab = (module: WorkspaceModule, native: ShellBridge | undefined) =>
  module === "latex" || native?.workspaceTabs !== undefined

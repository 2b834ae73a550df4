// The tabs of all conversations. Only those of the current scope are visible.

import { batch } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, snapshot } from "#renderer/kit/state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { clearLatexSelection } from "#renderer/workbench/latex/selection.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import type { DocumentFilter, WorkspaceModule } from "#renderer/workbench/shell/modules.ts"
import { createTabScopes } from "#renderer/workbench/tabs/scopes.ts"
import { recordTabVisit } from "#renderer/workbench/tabs/visits.ts"
import {
  type GivenTarget,
  inLambrek,
  type TabChange,
  type WorkspaceEditor,
  type WorkspaceTab,
  workspaceTargetKey
} from "#renderer/workbench/tabs/workspace-tab.ts"

export type WorkspaceTabStore = ReturnType<typeof createWorkspaceTabs>

/** The data from which a tab is restored at the next start. */
export interface RememberedTab extends Pick<WorkspaceTab, "module" | "targetID" | "title" | "docType" | "place"> {
  active: boolean
}

interface TabsState {
  /** The tabs of all scopes, oldest first. */
  tabs: WorkspaceTab[]
  activeID: string
  /** Only one tab is closed at a time. */
  closingID: string
  /** The tab that could not be closed. */
  errorID: string
  scope: string
}

const INITIAL: TabsState = { tabs: [], activeID: "", closingID: "", errorID: "", scope: "" }

/**
 * `reveal` is called with the module of each tab that becomes active, and with null when the last one has closed.
 * `openHome` shows the documents home instead of a tab without a document.
 */
export function createWorkspaceTabs(
  bridge: Pick<ShellBridge, "workspaceTabs" | "latex"> | undefined,
  reveal: (module: WorkspaceModule | null) => void,
  openHome?: (filter: DocumentFilter) => void
) {
  const [state, update] = createState(INITIAL)
  const setState = (change: Partial<TabsState>) => update((draft) => Object.assign(draft, change))
  const scopes = createTabScopes()
  const editors = new Map<string, WorkspaceEditor>()
  const freshness = createFreshness()

  const tabsOf = (scope: string) => state.tabs.filter((tab) => scopes.ownerOf(tab.id) === scope)
  const visibleTabs = () => tabsOf(state.scope)
  const activeTab = () => visibleTabs().find((tab) => tab.id === state.activeID)
  const tabByID = (id: string) => state.tabs.find((tab) => tab.id === id)
  const memory = () => scopes.memoryOf(state.scope)
  const hideViews = () => void bridge?.workspaceTabs?.hide().catch(logFailure("hide the views of the tabs"))

  function find(target: GivenTarget) {
    const key = workspaceTargetKey(inLambrek(target))
    return visibleTabs().find((tab) => workspaceTargetKey(tab) === key)
  }

  function activate(id: string) {
    const tab = visibleTabs().find((tab) => tab.id === id)
    if (!tab) return
    if (!tab.manuscriptReview) memory().recent.set(tab.module, id)
    batch(() => {
      setState({ activeID: id })
      reveal(tab.module)
    })
    recordTabVisit(state.scope, tab)
  }

  /** Returns the tab's id, or an empty string if the documents home was shown instead. */
  function open(request: GivenTarget, focus = true, alwaysNew = false) {
    const isListed = !request.targetID && !request.manuscriptReview
    if (openHome && isListed && (request.module === "word" || request.module === "latex")) {
      openHome(request.module)
      return ""
    }
    const target = inLambrek(request)
    const existing = alwaysNew ? undefined : find(target)
    const id = existing?.id ?? crypto.randomUUID()
    memory().dismissed.delete(workspaceTargetKey(target))
    batch(() => {
      if (!existing) {
        scopes.setOwner(id, state.scope)
        update((draft) => draft.tabs.push({ ...target, id, dirty: false, loading: true, failed: false }))
      } else {
        const { targetPath, docType } = target
        patch(id, { ...(targetPath && { targetPath }), ...(docType && { docType }) })
      }
      if (focus) activate(id)
    })
    return id
  }

  /** Opens a tab for the agent's tools. Doesn't activate an open tab, or reopen one that the user has closed. */
  function openTask(target: GivenTarget, focusNew = true) {
    const isOpen = find(target) !== undefined
    if (!isOpen && memory().dismissed.has(workspaceTargetKey(inLambrek(target)))) return undefined
    return open(target, focusNew && !isOpen)
  }

  function selectModule(module: GivenTarget["module"]) {
    const prefersHome = module === "latex" || (module === "word" && openHome)
    const recentID = prefersHome ? undefined : memory().recent.get(inLambrek({ module }).module)
    if (recentID) activate(recentID)
    else open({ module })
  }

  function patch(id: string, change: TabChange) {
    update((draft) => {
      const tab = draft.tabs.find((tab) => tab.id === id)
      if (!tab) return
      if (change.targetID && change.targetID !== tab.targetID) tab.title = tab.docType = undefined
      Object.assign(tab, snapshot(change))
    })
  }

  /** Returns true if the tab is closed. */
  async function close(id: string, discard = false) {
    if (state.closingID) return false
    const tab = tabByID(id)
    if (!tab) return true
    const isFresh = freshness.capture()
    setState({ closingID: id, errorID: "" })
    const isClosed = await closeContent(tab, discard, isFresh).catch(logFailure("close a tab"))
    batch(() => {
      if (isFresh()) setState({ closingID: "", errorID: isClosed ? "" : id })
      // Runs even after a change of conversation: the page is closed, so its tab must disappear.
      if (isClosed) remove(tab)
      if (isClosed && state.activeID === id) ensureActiveTab()
    })
    return Boolean(isClosed)
  }

  async function closeContent(tab: WorkspaceTab, discard: boolean, isFresh: () => boolean) {
    const editor = editors.get(tab.id)
    if (discard) editor?.discard?.()
    // The user may have continued typing during the save.
    else if (editor?.dirty() && (!(await editor.save()) || editor.dirty() || !isFresh())) return false
    if (tab.manuscriptReview || tab.module === "latex") return true
    return bridge?.workspaceTabs?.close(tab.id, discard)
  }

  function remove(tab: WorkspaceTab) {
    const owner = scopes.ownerOf(tab.id)
    if (owner === undefined) return
    if (tab.module === "latex" && tab.targetID && !tab.manuscriptReview)
      clearLatexSelection(bridge, owner, tab.targetID)
    scopes.memoryOf(owner).dismissed.add(workspaceTargetKey(tab))
    scopes.forgetTab(tab.id)
    editors.delete(tab.id)
    setState({ tabs: state.tabs.filter((other) => other.id !== tab.id) })
  }

  /** If the active tab is gone, activates the last one. */
  function ensureActiveTab() {
    const tab = activeTab() ?? visibleTabs().at(-1)
    if (tab) return activate(tab.id)
    setState({ activeID: "" })
    reveal(null)
    hideViews()
  }

  function removeLatexProject(projectID: string) {
    batch(() => {
      for (const tab of state.tabs.filter((tab) => tab.module === "latex" && tab.targetID === projectID)) {
        const owner = scopes.ownerOf(tab.id) ?? ""
        remove(tab)
        if (scopes.memoryOf(owner).activeID !== tab.id) continue
        const remaining = tabsOf(owner)
        const successor = remaining.find((other) => other.module === "latex" && !other.targetID) ?? remaining.at(-1)
        scopes.memoryOf(owner).activeID = successor?.id ?? ""
      }
      if (!state.activeID || activeTab()) return
      setState({ activeID: "" })
      selectModule("latex")
    })
  }

  function switchScope(scope: string, adopt = false) {
    if (scope === state.scope) return
    memory().activeID = state.activeID
    freshness.invalidate()
    // Runs first, so that it doesn't hide a view of the new scope. A draft that becomes a session keeps its views.
    if (!adopt) hideViews()
    batch(() => {
      if (adopt) scopes.adopt(state.scope, scope)
      const { activeID } = scopes.memoryOf(scope)
      setState({ scope, activeID: scopes.ownerOf(activeID) === scope ? activeID : "", closingID: "", errorID: "" })
    })
  }

  /** Gives a draft's tabs to its session, even if another conversation is visible. */
  function adoptScope(from: string, to: string) {
    if (from === to) return
    if (from === state.scope) switchScope(to, true)
    else scopes.adopt(from, to)
  }

  function clear() {
    freshness.invalidate()
    scopes.clear()
    editors.clear()
    hideViews()
    setState(snapshot(INITIAL))
  }

  /** Returns the visible documents, without reviews, whose state exists only in this page. */
  function tabsToRemember() {
    return visibleTabs().flatMap(({ id, module, targetID, title, docType, place, manuscriptReview }): RememberedTab[] =>
      targetID && !manuscriptReview
        ? [{ module, targetID, title, docType, place: place && { ...place }, active: id === state.activeID }]
        : []
    )
  }

  /** Doesn't open the panel; that is up to the caller. */
  function restore(tabs: readonly RememberedTab[]) {
    for (const { active, place, ...target } of tabs) {
      const id = crypto.randomUUID()
      scopes.setOwner(id, state.scope)
      memory().recent.set(target.module, id)
      const tab = { ...target, place, targetPath: place?.path, id, dirty: false, loading: true, failed: false }
      update((draft) => draft.tabs.push(tab))
      if (active) setState({ activeID: id })
    }
    const shown = activeTab()
    if (shown) memory().recent.set(shown.module, shown.id)
  }

  /** Returns the tab of this module that was last active in the visible conversation. */
  function recentTab(module: WorkspaceModule) {
    // See the comment in `isLatexSelected`.
    void state.activeID
    const id = memory().recent.get(module)
    return visibleTabs().find((tab) => tab.id === id)
  }

  /** Whether this is the last active LaTeX tab of its conversation. */
  function isLatexSelected(id: string) {
    // `recent` is not reactive, but only changes together with the active tab.
    void state.activeID
    const owner = scopes.ownerOf(id)
    return owner !== undefined && scopes.memoryOf(owner).recent.get("latex") === id
  }

  return {
    state,
    editors,
    visibleTabs,
    activeTab,
    recentTab,
    find,
    open,
    openTask,
    activate,
    ensureActiveTab,
    selectModule,
    patch,
    close,
    removeLatexProject,
    switchScope,
    adoptScope,
    clear,
    tabsToRemember,
    restore,
    isLatexSelected,
    scopeOf: scopes.ownerOf,
    matchesCurrentScope: (scope: string) => scope === state.scope || scopes.memoryOf(scope).adoptedBy === state.scope,
    dismissError: () => setState({ errorID: "" })
  }
}

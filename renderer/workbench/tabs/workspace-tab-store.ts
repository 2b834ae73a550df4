// The tabs of every conversation. Only those of the current scope are visible.

import { batch } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, snapshot } from "#renderer/kit/state.ts"
import { failed } from "#renderer/platform/failed.ts"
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

/** What a tab is made of again at the next start. */
export interface RememberedTab extends Pick<WorkspaceTab, "module" | "targetID" | "title" | "place"> {
  active: boolean
}

interface TabsState {
  /** Of all scopes, oldest first. */
  tabs: WorkspaceTab[]
  activeID: string
  /** One close runs at a time. */
  closingID: string
  /** The tab whose last close failed. */
  errorID: string
  scope: string
}

const INITIAL: TabsState = { tabs: [], activeID: "", closingID: "", errorID: "", scope: "" }

/**
 * `reveal` hears the module of each tab that becomes active, and null when the last one has closed. `openHome` shows
 * the list of documents in place of a home tab.
 */
export function createWorkspaceTabs(
  bridge: Pick<ShellBridge, "workspaceTabs" | "latex"> | undefined,
  reveal: (module: WorkspaceModule | null) => void,
  openHome?: (filter: DocumentFilter) => void
) {
  const [state, update] = createState(INITIAL)
  const set = (change: Partial<TabsState>) => update((draft) => Object.assign(draft, change))
  const scopes = createTabScopes()
  const editors = new Map<string, WorkspaceEditor>()
  const freshness = createFreshness()

  const tabsOf = (scope: string) => state.tabs.filter((tab) => scopes.ownerOf(tab.id) === scope)
  const visible = () => tabsOf(state.scope)
  const active = () => visible().find((tab) => tab.id === state.activeID)
  const byID = (id: string) => state.tabs.find((tab) => tab.id === id)
  const memory = () => scopes.memoryOf(state.scope)
  const hideViews = () => void bridge?.workspaceTabs?.hide().catch(failed("hide the views of the tabs"))

  function find(target: GivenTarget) {
    const key = workspaceTargetKey(inLambrek(target))
    return visible().find((tab) => workspaceTargetKey(tab) === key)
  }

  function activate(id: string) {
    const tab = visible().find((tab) => tab.id === id)
    if (!tab) return
    if (!tab.manuscriptReview) memory().recent.set(tab.module, id)
    batch(() => {
      set({ activeID: id })
      reveal(tab.module)
    })
    recordTabVisit(state.scope, tab)
  }

  /** Answers the tab's id, which is empty when the list of documents was shown instead. */
  function open(given: GivenTarget, focus = true, fresh = false) {
    const isListed = !given.targetID && !given.manuscriptReview
    if (openHome && isListed && (given.module === "word" || given.module === "latex")) {
      openHome(given.module)
      return ""
    }
    const target = inLambrek(given)
    const known = fresh ? undefined : find(target)
    const id = known?.id ?? crypto.randomUUID()
    memory().dismissed.delete(workspaceTargetKey(target))
    batch(() => {
      if (!known) {
        scopes.own(id, state.scope)
        update((draft) => draft.tabs.push({ ...target, id, dirty: false, loading: true, failed: false }))
      } else if (target.targetPath) patch(id, { targetPath: target.targetPath })
      if (focus) activate(id)
    })
    return id
  }

  /** For the agent's tools: never brings an open tab forward, nor back one that the user has closed. */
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
      if (change.targetID && change.targetID !== tab.targetID) tab.title = undefined
      Object.assign(tab, snapshot(change))
    })
  }

  /** True when the tab is gone. */
  async function close(id: string, discard = false) {
    if (state.closingID) return false
    const tab = byID(id)
    if (!tab) return true
    const isFresh = freshness.hold()
    set({ closingID: id, errorID: "" })
    const isClosed = await closeContent(tab, discard, isFresh).catch(failed("close a tab"))
    batch(() => {
      if (isFresh()) set({ closingID: "", errorID: isClosed ? "" : id })
      // Also after a switch of conversation: the page is gone, so the tab must not come back.
      if (isClosed) remove(tab)
      if (isClosed && state.activeID === id) bringForward()
    })
    return Boolean(isClosed)
  }

  async function closeContent(tab: WorkspaceTab, discard: boolean, isFresh: () => boolean) {
    const editor = editors.get(tab.id)
    if (discard) editor?.discard?.()
    // She may have typed on while it was saved.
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
    scopes.release(tab.id)
    editors.delete(tab.id)
    set({ tabs: state.tabs.filter((other) => other.id !== tab.id) })
  }

  /** The last tab takes the place of an active one that has gone. */
  function bringForward() {
    const tab = active() ?? visible().at(-1)
    if (tab) return activate(tab.id)
    set({ activeID: "" })
    reveal(null)
    hideViews()
  }

  function removeLatexProject(projectID: string) {
    batch(() => {
      for (const tab of state.tabs.filter((tab) => tab.module === "latex" && tab.targetID === projectID)) {
        const owner = scopes.ownerOf(tab.id) ?? ""
        remove(tab)
        if (scopes.memoryOf(owner).activeID !== tab.id) continue
        const left = tabsOf(owner)
        const heir = left.find((other) => other.module === "latex" && !other.targetID) ?? left.at(-1)
        scopes.memoryOf(owner).activeID = heir?.id ?? ""
      }
      if (!state.activeID || active()) return
      set({ activeID: "" })
      selectModule("latex")
    })
  }

  function switchScope(scope: string, adopt = false) {
    if (scope === state.scope) return
    memory().activeID = state.activeID
    freshness.invalidate()
    // First, so that a view which the new scope shows at once stays. A draft that becomes a session keeps its own.
    if (!adopt) hideViews()
    batch(() => {
      if (adopt) scopes.handOver(state.scope, scope)
      const { activeID } = scopes.memoryOf(scope)
      set({ scope, activeID: scopes.ownerOf(activeID) === scope ? activeID : "", closingID: "", errorID: "" })
    })
  }

  /** Hands a draft's tabs to its session, whichever conversation is shown. */
  function adoptScope(from: string, to: string) {
    if (from === to) return
    if (from === state.scope) switchScope(to, true)
    else scopes.handOver(from, to)
  }

  function clear() {
    freshness.invalidate()
    scopes.clear()
    editors.clear()
    hideViews()
    set(snapshot(INITIAL))
  }

  /** The documents of the conversation on screen. A review's tab shows what only this page knows. */
  function remembered() {
    return visible().flatMap(({ id, module, targetID, title, place, manuscriptReview }): RememberedTab[] =>
      targetID && !manuscriptReview
        ? [{ module, targetID, title, place: place && { ...place }, active: id === state.activeID }]
        : []
    )
  }

  /** Leaves it to the caller to show the panel. */
  function restore(tabs: readonly RememberedTab[]) {
    for (const { active, place, ...target } of tabs) {
      const id = crypto.randomUUID()
      scopes.own(id, state.scope)
      memory().recent.set(target.module, id)
      const tab = { ...target, place, targetPath: place?.path, id, dirty: false, loading: true, failed: false }
      update((draft) => draft.tabs.push(tab))
      if (active) set({ activeID: id })
    }
    const shown = active()
    if (shown) memory().recent.set(shown.module, shown.id)
  }

  /** The tab of that module that the conversation on screen used last. */
  function recent(module: WorkspaceModule) {
    // See `isLatexSelected`.
    void state.activeID
    const id = memory().recent.get(module)
    return visible().find((tab) => tab.id === id)
  }

  /** Whether this is the LaTeX tab that its conversation used last. */
  function isLatexSelected(id: string) {
    // The recent tabs are not reactive, but change only together with the active one.
    void state.activeID
    const owner = scopes.ownerOf(id)
    return owner !== undefined && scopes.memoryOf(owner).recent.get("latex") === id
  }

  return {
    state,
    editors,
    visible,
    active,
    recent,
    find,
    open,
    openTask,
    activate,
    bringForward,
    selectModule,
    patch,
    close,
    removeLatexProject,
    switchScope,
    adoptScope,
    clear,
    remembered,
    restore,
    isLatexSelected,
    scopeOf: scopes.ownerOf,
    matchesCurrentScope: (scope: string) => scope === state.scope || scopes.memoryOf(scope).adoptedBy === state.scope,
    dismissError: () => set({ errorID: "" })
  }
}

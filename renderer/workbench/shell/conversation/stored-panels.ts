// Stores the panels and tabs of each conversation for the next start. Uses local storage, because the first layout
// needs them synchronously.

import { createEffect } from "solid-js"
import { isRecord, listOf, parseJson } from "#common/json.ts"
import { readLocal, writeLocal } from "#renderer/platform/storage/local.ts"
import { scopeIdentity } from "#renderer/workbench/scope-key.ts"
import { isUtilityPanel, isWorkspaceModule } from "#renderer/workbench/shell/modules.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"
import { SCHOLAR_PATH, type ShellState } from "#renderer/workbench/shell/state/shell-state.ts"
import type { RememberedTab, WorkspaceTabStore } from "#renderer/workbench/tabs/workspace-tab-store.ts"

interface StoredPanels {
  panels: Partial<ShellState>
  tabs: readonly RememberedTab[]
}

/** The most recently changed conversation comes first. */
type Entries = [name: string, record: unknown][]

const KEY = "quorvel.conversations.beside"
const MAX_CONVERSATIONS = 200

/** Stores every change of the visible conversation until the reactive owner ends. */
export function createConversationMemory(state: Readonly<ShellState>, workspace: WorkspaceTabStore) {
  // A scope contains the user's id, but not the backend that the id belongs to.
  const nameOf = (scope: string) => JSON.stringify([accountKey(state), scope])

  createEffect(() => {
    if (!state.account || !workspace.state.scope) return
    const { panelDetail, beneathDocuments, utilityTabs, dockCollapsed, documentFilter, fileFilter, openFile } = state
    // The scholar panel is empty without the tool's result that it was showing.
    const panel = panelDetail && state.panel === "question" ? null : state.panel
    const tabs = workspace.tabsToRemember()
    const record = { panel, beneathDocuments, utilityTabs, dockCollapsed, documentFilter, fileFilter, openFile, tabs }
    const name = nameOf(workspace.state.scope)
    replaceEntry(name, panel || tabs.length > 0 ? [[name, record]] : [])
  })

  /** Returns empty state for a conversation without panels and tabs. */
  function read(scope: string) {
    const name = nameOf(scope)
    return parseEntry(readEntries().find(([known]) => known === name)?.[1])
  }

  /** Moves the entry of a draft that has become a session. */
  function adopt(draftScope: string, scope: string) {
    const name = nameOf(draftScope)
    const entry = readEntries().find(([known]) => known === name)
    if (entry) replaceEntry(name, [[nameOf(scope), entry[1]]])
  }

  return { read, adopt }
}

/** Called when a session is deleted. */
export const forgetStoredPanels = (sessionID: string) =>
  writeLocal(
    KEY,
    readEntries().filter(([name]) => {
      const [, scope] = listOf(parseJson(name))
      return typeof scope !== "string" || scopeIdentity(scope)?.sessionID !== sessionID
    })
  )

function parseEntry(stored: unknown): StoredPanels {
  if (!isRecord(stored)) return { panels: {}, tabs: [] }
  const { panel, beneathDocuments, utilityTabs, dockCollapsed, documentFilter, fileFilter, openFile, tabs } = stored
  return {
    panels: {
      panel: panelOf(panel),
      beneathDocuments: panelOf(beneathDocuments),
      utilityTabs: listOf(utilityTabs).filter(isUtilityPanel),
      // The tab's title depends on this path.
      scholarPath: SCHOLAR_PATH,
      dockCollapsed: dockCollapsed === true,
      documentFilter: documentFilter === "word" || documentFilter === "latex" ? documentFilter : "all",
      fileFilter: fileFilter === "generated" ? fileFilter : "all",
      openFile: typeof openFile === "string" ? openFile : ""
    },
    tabs: listOf(tabs).filter(isTab)
  }
}

const panelOf = (name: unknown) => (isWorkspaceModule(name) || isUtilityPanel(name) ? name : null)

const replaceEntry = (name: string, entries: Entries) =>
  writeLocal(KEY, [...entries, ...readEntries().filter(([known]) => known !== name)].slice(0, MAX_CONVERSATIONS))

const readEntries = (): Entries =>
  listOf(readLocal(KEY)).filter((entry): entry is Entries[number] => Array.isArray(entry) && entry.length === 2)

function isTab(value: unknown): value is RememberedTab {
  if (!isRecord(value) || !isWorkspaceModule(value["module"]) || typeof value["targetID"] !== "string") return false
  const { place } = value
  return place === undefined || (isRecord(place) && typeof place["path"] === "string" && isLatexMode(place["mode"]))
}

const isLatexMode = (value: unknown) => value === "source" || value === "split" || value === "preview"

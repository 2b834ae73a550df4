/*
 * Computes what the side panel shows from the stored tabs, the stored active tab and the features
 * that are enabled. The stored list is filtered, normalized and freed of duplicates first; the
 * active tab is then chosen with that list as a fallback, and the closable tab follows from both.
 * Nothing here writes to the stored state.
 */
import { type Accessor, createMemo } from "solid-js"
import { sameItems } from "#renderer/kit/same-items.ts"
import { SESSION_OPEN_FILE_TAB } from "#renderer/state/panel/tab-list.ts"

interface SessionTabsInput {
  tabs: Accessor<{ active: Accessor<string | undefined>; all: Accessor<readonly string[]> }>
  pathFromTab: (tab: string) => string | undefined
  normalizeTab: (tab: string) => string
  /** Whether the review tab may be shown. */
  review?: Accessor<boolean>
  /** Whether there are changes to review. */
  hasReview?: Accessor<boolean>
  /** Whether the tab for choosing a file is enabled. */
  fileBrowser?: Accessor<boolean>
}

/** Derives the visible tabs of the side panel from the stored ones. */
export function createSessionTabs(input: SessionTabsInput) {
  const active = () => input.tabs().active()
  // The active tab counts as open even if the list lacks it.
  const isOpen = (tab: string) => active() === tab || input.tabs().all().includes(tab)
  const toNormalizedTab = (tab: string) => (input.pathFromTab(tab) ? input.normalizeTab(tab) : tab)
  const isListed = (tab: string) =>
    tab === SESSION_OPEN_FILE_TAB ? input.fileBrowser?.() : tab !== "context" && tab !== "review"

  const contextOpen = createMemo(() => isOpen("context"))
  const openFileOpen = createMemo(() => Boolean(input.fileBrowser?.()) && isOpen(SESSION_OPEN_FILE_TAB))
  // Duplicates are removed after normalizing, since two spellings of one file only match then.
  // Comparing by items keeps the old array, so dependents don't rerun for an equal list.
  const panelTabs = createMemo(() => [...new Set(input.tabs().all().filter(isListed).map(toNormalizedTab))], [], {
    equals: sameItems
  })
  const openedTabs = createMemo(() => panelTabs().filter((tab) => tab !== SESSION_OPEN_FILE_TAB), [], {
    equals: sameItems
  })

  const activeTab = createMemo(() => {
    const tab = active()
    if (tab === "context" || (tab === SESSION_OPEN_FILE_TAB && openFileOpen())) return tab
    if (tab === "review" && input.review?.()) return tab
    // An active file is shown even if it isn't listed. Otherwise the order is the first opened
    // file, the context, the review if it has changes, and "empty".
    if (tab && input.pathFromTab(tab)) return input.normalizeTab(tab)
    const [first] = openedTabs()
    if (first) return first
    if (contextOpen()) return "context"
    return input.review?.() && input.hasReview?.() ? "review" : "empty"
  })
  // Undefined for an active file that isn't listed, as there is no tab to close.
  const activeFileTab = createMemo(() => openedTabs().find((tab) => tab === activeTab()))
  const closableTab = createMemo(() =>
    activeTab() === "context" || activeTab() === SESSION_OPEN_FILE_TAB ? activeTab() : activeFileTab()
  )

  return { contextOpen, openFileOpen, panelTabs, openedTabs, activeTab, activeFileTab, closableTab }
}

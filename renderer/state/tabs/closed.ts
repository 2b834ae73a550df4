import { isRecord } from "#common/json.ts"
import { snapshot } from "#renderer/kit/state.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { readTab, tabKey, type WindowTab } from "#renderer/state/tabs/window-tab.ts"

export const MAX_CLOSED_TABS = 25

interface ClosedTab {
  tab: WindowTab
  /** The former position. */
  index: number
  /** Whether the tab was a draft without text. */
  blank: boolean
}

interface ClosedTabsOptions {
  /** Whether the user can still find the tab elsewhere. Such a tab is never dropped to make room. */
  isListed: (tab: WindowTab) => boolean
  /** Called for each tab that is dropped. */
  onLost: (tab: WindowTab) => void
}

/** The closed tabs that can be reopened, latest last. */
export function createClosedTabs(fallbackServer: string, { isListed, onLost }: ClosedTabsOptions) {
  const migrate = (stored: unknown) => (Array.isArray(stored) ? stored.flatMap(readEntry) : [])
  const [stack, update, ready] = persisted<ClosedTab[]>({ ...Persist.window("tabs.closed"), migrate }, [])

  function push(closed: ClosedTab) {
    filterEntries((entry) => tabKey(entry.tab) !== tabKey(closed.tab))
    // Drops blank drafts first. Closing the last tab opens one, so holding the shortcut closes dozens of them.
    const unlisted = stack.filter((entry) => !isListed(entry.tab))
    const surplus = unlisted.length >= MAX_CLOSED_TABS && (unlisted.find((entry) => entry.blank) ?? unlisted[0])
    if (surplus) drop((tab) => tabKey(tab) === tabKey(surplus.tab))
    update((draft) => draft.push({ ...closed, tab: snapshot(closed.tab) }))
  }

  /** Removes and returns the entry of a tab, by default the latest one. */
  function take(tab = stack.at(-1)?.tab) {
    const key = tab && tabKey(tab)
    const taken = snapshot(stack.find((entry) => tabKey(entry.tab) === key))
    if (taken) filterEntries((entry) => tabKey(entry.tab) !== key)
    return taken
  }

  function drop(matches: (tab: WindowTab) => boolean) {
    const dropped = stack.filter((entry) => matches(entry.tab))
    filterEntries((entry) => !matches(entry.tab))
    for (const entry of dropped) onLost(entry.tab)
  }

  const moveServer = (from: string, to: string) =>
    update((draft) => draft.forEach(({ tab }) => tab.server === from && (tab.server = to)))

  function filterEntries(isKept: (entry: ClosedTab) => boolean) {
    update((draft) => draft.splice(0, draft.length, ...draft.filter(isKept)))
  }

  function readEntry(entry: unknown): ClosedTab[] {
    if (!isRecord(entry) || typeof entry["index"] !== "number") return []
    const tab = readTab(entry["tab"], fallbackServer)
    return tab ? [{ tab, index: entry["index"], blank: entry["blank"] === true }] : []
  }

  return { stack, ready, push, take, drop, moveServer }
}

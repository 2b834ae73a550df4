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

/** The closed tabs that can be reopened, latest last. Calls `onLost` for each one that is dropped. */
export function createClosedTabs(fallbackServer: string, onLost: (tab: WindowTab) => void) {
  const migrate = (stored: unknown) => (Array.isArray(stored) ? stored.flatMap(readEntry) : [])
  const [stack, update, ready] = persisted<ClosedTab[]>({ ...Persist.window("tabs.closed"), migrate }, [])

  function push(closed: ClosedTab) {
    filterEntries((entry) => tabKey(entry.tab) !== tabKey(closed.tab))
    // Drops blank drafts first. Closing the last tab opens one, so holding the shortcut closes dozens of them.
    const surplus = stack.length >= MAX_CLOSED_TABS && (stack.find((entry) => entry.blank) ?? stack[0])
    if (surplus) drop((tab) => tabKey(tab) === tabKey(surplus.tab))
    update((draft) => draft.push({ ...closed, tab: snapshot(closed.tab) }))
  }

  function take() {
    const latest = snapshot(stack.at(-1))
    if (latest) filterEntries((entry) => tabKey(entry.tab) !== tabKey(latest.tab))
    return latest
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

  return { ready, push, take, drop, moveServer }
}

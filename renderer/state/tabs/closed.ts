import { isRecord } from "#common/json.ts"
import { snapshot } from "#renderer/kit/state.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { readTab, tabKey, type WindowTab } from "./tab.ts"

export const MAX_CLOSED_TABS = 25

export interface ClosedTab {
  tab: WindowTab
  /** Where it stood. */
  index: number
}

/** The tabs that can be reopened, the latest last. `onLost` is told of each that no longer can. */
export function createClosedTabs(fallbackServer: string, onLost: (tab: WindowTab) => void) {
  const migrate = (stored: unknown) => (Array.isArray(stored) ? stored.flatMap(readEntry) : [])
  const [stack, update, ready] = persisted<ClosedTab[]>({ ...Persist.window("tabs.closed"), migrate }, [])

  function push(tab: WindowTab, index: number) {
    keep((entry) => tabKey(entry.tab) !== tabKey(tab))
    update((draft) => draft.push({ tab: snapshot(tab), index }))
    const surplus = new Set(stack.slice(0, -MAX_CLOSED_TABS).map((entry) => tabKey(entry.tab)))
    drop((tab) => surplus.has(tabKey(tab)))
  }

  function take() {
    const latest = snapshot(stack.at(-1))
    if (latest) keep((entry) => tabKey(entry.tab) !== tabKey(latest.tab))
    return latest
  }

  function drop(matches: (tab: WindowTab) => boolean) {
    const lost = stack.filter((entry) => matches(entry.tab))
    keep((entry) => !matches(entry.tab))
    for (const entry of lost) onLost(entry.tab)
  }

  function keep(stays: (entry: ClosedTab) => boolean) {
    update((draft) => draft.splice(0, draft.length, ...draft.filter(stays)))
  }

  function readEntry(entry: unknown): ClosedTab[] {
    if (!isRecord(entry) || typeof entry["index"] !== "number") return []
    const tab = readTab(entry["tab"], fallbackServer)
    return tab ? [{ tab, index: entry["index"] }] : []
  }

  return { ready, push, take, drop }
}

import type { Accessor } from "solid-js"
import { decode64 } from "#renderer/platform/base64.ts"
import { SessionStateKey } from "#renderer/platform/scope.ts"
import { createPathHelpers, isFileTab } from "#renderer/state/file/path.ts"
import {
  closeSessionTab,
  openSessionTab,
  previewSessionTab,
  type SessionTabs,
  type SessionTabState
} from "#renderer/state/panel/tab-list.ts"

interface SessionTabStore {
  read: (key: string) => SessionTabState
  change: (key: string, change: (state: SessionTabState) => SessionTabState) => void
}

/** The side panel's tabs for the session with the current `key`. */
export function sessionTabsOf(store: SessionTabStore, key: Accessor<string>) {
  const tabs = (): Readonly<SessionTabs> => store.read(key()).tabs

  function changeTab(operation: (state: SessionTabState, tab: string) => SessionTabState, tab: string) {
    const normalized = normalizeSessionTab(key(), tab)
    store.change(key(), (state) => operation(state, normalized))
  }

  function setActive(tab: string | undefined) {
    const active = tab && normalizeSessionTab(key(), tab)
    store.change(key(), (state) => ({ ...state, tabs: { ...state.tabs, active } }))
  }

  function setAll(list: readonly string[]) {
    const all = normalizeSessionTabList(key(), list).filter((tab) => tab !== "review")
    store.change(key(), ({ tabs, preview }) => ({
      tabs: { ...tabs, all },
      preview: all.find((tab) => tab === preview)
    }))
  }

  function move(tab: string, index: number) {
    store.change(key(), (state) => {
      const from = state.tabs.all.indexOf(tab)
      if (from < 0) return state
      return { ...state, tabs: { ...state.tabs, all: state.tabs.all.toSpliced(from, 1).toSpliced(index, 0, tab) } }
    })
  }

  return {
    tabs,
    active: () => tabs().active,
    all: () => tabs().all.filter((tab) => tab !== "review"),
    preview: () => store.read(key()).preview,
    open: (tab: string) => changeTab(openSessionTab, tab),
    previewTab: (tab: string) => changeTab(previewSessionTab, tab),
    close: (tab: string) => changeTab(closeSessionTab, tab),
    setActive,
    setAll,
    move
  }
}

/** Normalizes the path in a file tab, so that each file has only one tab. */
export function normalizeSessionTab(key: string, tab: string) {
  if (!isFileTab(tab)) return tab
  return createPathHelpers(() => decode64(SessionStateKey.parse(key).slug) ?? "").tab(tab)
}

export const normalizeSessionTabList = (key: string, tabs: readonly string[]) => [
  ...new Set(tabs.map((tab) => normalizeSessionTab(key, tab)))
]

// The stored view and tabs of each session. The least recently used are dropped.

import { type Accessor, batch, createEffect, createMemo, getOwner, on, onCleanup, untrack } from "solid-js"
import { sameItems } from "#renderer/kit/same-items.ts"
import { createState, snapshot } from "#renderer/kit/state.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { flushPersistedAtOnce, type Persisted } from "#renderer/platform/storage/persisted.ts"
import { type LayoutRecord, REVIEW_MODES, type ReviewMode, type SessionView } from "#renderer/state/layout/record.ts"
import { MAX_SESSION_KEYS, pruneSessionKeys, removeSessionState } from "#renderer/state/layout/session/prune.ts"
import { createScrollPersistence, type ScrollPosition } from "#renderer/state/layout/session/scroll.ts"
import { sessionTabsOf } from "#renderer/state/layout/session/tabs.ts"
import type { SessionTabState } from "#renderer/state/panel/tab-list.ts"

export const PENDING_MESSAGE_TTL_MS = 120_000
const SCROLL_DEBOUNCE_MS = 250

type SessionKey = string | Accessor<string>

/** Never drops the state of a session for which `hasTab` returns true. */
export function createLayoutSessionState(storage: Persisted<LayoutRecord>, hasTab: (key: string) => boolean) {
  const [layout, update, ready] = storage
  const platform = usePlatform()
  const [previews, updatePreviews] = createState<Record<string, string | undefined>>({})
  const panels = createPanels(storage)
  const scrollPositions = createScrollPersistence({
    debounceMs: SCROLL_DEBOUNCE_MS,
    getSnapshot: (key) => layout.sessionView[key]?.scroll,
    onFlush: (key, positions) => changeView(key, (view) => (view.scroll = { ...view.scroll, ...positions }))
  })
  let activeKey: string | undefined

  function onPageHide() {
    scrollPositions.flushAll()
    // The stores may have handled this event before, so they must write again.
    flushPersistedAtOnce(platform)
  }
  const listeners = new AbortController()
  addEventListener("pagehide", onPageHide, { signal: listeners.signal })
  document.addEventListener("visibilitychange", () => document.hidden && scrollPositions.flushAll(), {
    signal: listeners.signal
  })
  onCleanup(() => {
    listeners.abort()
    scrollPositions.flushAll()
  })
  createEffect(on(ready, () => activeKey && pruneSessions(activeKey)))

  const views = { ...scrollPositions, read: (key: string) => layout.sessionView[key], change: changeView }
  const tabLists = {
    read: (key: string) => ({ tabs: layout.sessionTabs[key] ?? { all: [] }, preview: previews[key] }),
    change: changeTabs
  }

  /** Marks a session as used when its state is read. */
  function trackUse(givenKey: SessionKey) {
    const key = typeof givenKey === "string" ? () => givenKey : givenKey
    if (getOwner()) createEffect(on(createMemo(key), markUsed))
    else markUsed(key())
    return key
  }

  function markUsed(key: string) {
    if (key === activeKey) return
    activeKey = key
    const now = Date.now()
    changeView(key, (view) => (view.usedAt = now))
  }

  function changeView(key: string, change: (view: SessionView) => void) {
    update((draft) => {
      draft.sessionView[key] ??= { scroll: {} }
      change(draft.sessionView[key])
    })
    untrack(() => pruneSessions(key))
  }

  function changeTabs(key: string, change: (state: SessionTabState) => SessionTabState) {
    const preview = untrack(() => previews[key])
    batch(() =>
      update((draft) => {
        const currentTabs = snapshot(draft.sessionTabs[key]) ?? { all: [] }
        const next = change({ tabs: currentTabs, preview })
        const isSame = next.tabs.active === currentTabs.active && sameItems(next.tabs.all, currentTabs.all)
        if (!isSame) draft.sessionTabs[key] = next.tabs
        updatePreviews((previews) => (previews[key] = next.preview))
      })
    )
  }

  function pruneSessions(keep: string) {
    if (!ready()) return
    const droppedKeys = pruneSessionKeys({
      keys: Object.keys({ ...layout.sessionView, ...layout.sessionTabs }),
      max: MAX_SESSION_KEYS,
      usedAt: (key) => layout.sessionView[key]?.usedAt,
      keep: (key) => key === keep || key === activeKey || hasTab(key)
    })
    batch(() => droppedKeys.forEach(dropSession))
  }

  function dropSession(key: string) {
    update((draft) => {
      delete draft.sessionView[key]
      delete draft.sessionTabs[key]
    })
    updatePreviews((draft) => delete draft[key])
    scrollPositions.drop([key])
    removeSessionState(key, platform)
  }

  /** The message to which the session's page should scroll when it opens. */
  const pendingMessage = {
    set(key: string, messageID: string) {
      const pending = { pendingMessage: messageID, pendingMessageAt: Date.now() }
      markUsed(key)
      changeView(key, (view) => Object.assign(view, pending))
    },
    consume(key: string) {
      const { pendingMessage, pendingMessageAt } = layout.sessionView[key] ?? {}
      if (pendingMessage === undefined || pendingMessageAt === undefined) return undefined
      changeView(key, (view) => {
        delete view.pendingMessage
        delete view.pendingMessageAt
      })
      return Date.now() - pendingMessageAt <= PENDING_MESSAGE_TTL_MS ? pendingMessage : undefined
    }
  }

  return {
    pendingMessage,
    view: (key: SessionKey) => ({ ...sessionViewOf(views, trackUse(key)), ...panels }),
    tabs: (key: SessionKey) => sessionTabsOf(tabLists, trackUse(key))
  }
}

/** The open panels, which are the same for all sessions of a server. */
function createPanels([layout, update]: Persisted<LayoutRecord>) {
  const setTerminal = (opened: boolean) => update((draft) => (draft.terminal.opened = opened))
  const setReview = (opened: boolean) => update((draft) => (draft.review.panelOpened = opened))

  return {
    terminal: {
      opened: () => layout.terminal.opened,
      open: () => setTerminal(true),
      close: () => setTerminal(false),
      toggle: () => setTerminal(!layout.terminal.opened)
    },
    reviewPanel: {
      opened: () => layout.review.panelOpened,
      open: () => setReview(true),
      close: () => setReview(false),
      toggle: () => setReview(!layout.review.panelOpened)
    }
  }
}

interface SessionViewStore {
  read: (key: string) => Readonly<SessionView> | undefined
  change: (key: string, change: (view: SessionView) => void) => void
  scroll: (key: string, tab: string) => ScrollPosition | undefined
  setScroll: (key: string, tab: string, position: ScrollPosition) => void
}

const NO_PATHS: readonly string[] = []

/** The stored view of the session with the current `key`. */
function sessionViewOf(store: SessionViewStore, key: Accessor<string>) {
  const view = () => store.read(key())
  const change = (change: (view: SessionView) => void) => store.change(key(), change)
  const open = () => view()?.reviewOpen ?? NO_PATHS

  function file() {
    const path: unknown = view()?.reviewFile
    return typeof path === "string" ? path : undefined
  }

  function changeOpen(next: (paths: readonly string[]) => readonly string[]) {
    change((view) => {
      const openPaths = view.reviewOpen ?? []
      const paths = [...new Set(next(openPaths))]
      if (!sameItems(paths, openPaths)) view.reviewOpen = paths
    })
  }

  return {
    scroll: (tab: string) => store.scroll(key(), tab),
    setScroll: (tab: string, position: ScrollPosition) => store.setScroll(key(), tab, position),
    todoCollapsed: {
      get: () => view()?.todoCollapsed ?? false,
      set: (collapsed: boolean) => change((view) => (view.todoCollapsed = collapsed))
    },
    review: {
      mode: () => REVIEW_MODES.find((mode) => mode === view()?.reviewMode),
      setMode: (mode: ReviewMode) => change((view) => (view.reviewMode = mode)),
      file,
      setFile: (path: string | undefined) => change((view) => (view.reviewFile = path)),
      /** The expanded paths. */
      open,
      setOpen: (paths: readonly string[]) => changeOpen(() => paths)
    }
  }
}

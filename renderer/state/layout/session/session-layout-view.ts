import type { Accessor } from "solid-js"
import { REVIEW_MODES, type ReviewMode, type SessionView } from "#renderer/state/layout/record.ts"
import type { ScrollPosition } from "#renderer/state/layout/session/scroll.ts"
import { sameList } from "#renderer/state/panel/tab-list.ts"

interface SessionViewStore {
  read: (key: string) => Readonly<SessionView> | undefined
  change: (key: string, change: (view: SessionView) => void) => void
  scroll: (key: string, tab: string) => ScrollPosition | undefined
  setScroll: (key: string, tab: string, position: ScrollPosition) => void
}

const NO_PATHS: readonly string[] = []

/** The stored view of the session with the current `key`. */
export function sessionViewOf(store: SessionViewStore, key: Accessor<string>) {
  const view = () => store.read(key())
  const change = (change: (view: SessionView) => void) => store.change(key(), change)
  const open = () => view()?.reviewOpen ?? NO_PATHS

  function file() {
    const path: unknown = view()?.reviewFile
    return typeof path === "string" ? path : undefined
  }

  function changeOpen(next: (paths: readonly string[]) => readonly string[]) {
    change((view) => {
      const known = view.reviewOpen ?? []
      const paths = [...new Set(next(known))]
      if (!sameList(paths, known)) view.reviewOpen = paths
    })
  }
  const openPath = (path: string) => changeOpen((paths) => [...paths, path])
  const closePath = (path: string) => changeOpen((paths) => paths.filter((other) => other !== path))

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
      setOpen: (paths: readonly string[]) => changeOpen(() => paths),
      openPath,
      closePath,
      togglePath: (path: string) => (open().includes(path) ? closePath(path) : openPath(path))
    }
  }
}

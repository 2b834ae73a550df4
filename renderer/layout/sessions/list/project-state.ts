/*
 * Keeps the sidebar's view state for each project, under a key made of the current scope and the
 * folder. Folding goes through persisted storage and the number of visible sessions through plain
 * state, so the latter starts again at one page.
 */
import type { Accessor } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

const PAGE_SIZE = 5

/** Holds which projects are folded, which is stored, and how many sessions each one shows, which isn't. */
export function createSidebarProjectState(scope: Accessor<string>) {
  const [stored, update, ready] = persisted<{ collapsed: Record<string, boolean> }>(
    Persist.global("quorvel.sidebar-projects.v1"),
    { collapsed: {} }
  )
  const [limits, updateLimits] = createState<Record<string, number>>({})
  // As JSON, the pair can't be confused with another one, and the same folder in two scopes has
  // separate entries.
  const keyOf = (directory: string) => JSON.stringify([scope(), directory])
  // A project without an entry is expanded.
  const expanded = (directory: string) => stored.collapsed[keyOf(directory)] !== true
  const limit = (directory: string) => limits[keyOf(directory)] ?? PAGE_SIZE

  function setCollapsed(directory: string, collapsed: boolean) {
    const key = keyOf(directory)
    update((draft) => (draft.collapsed[key] = collapsed))
  }

  return {
    ready,
    expanded,
    expand: (directory: string) => setCollapsed(directory, false),
    // Passes the current expanded state as the new collapsed one, which inverts it.
    toggle: (directory: string) => setCollapsed(directory, expanded(directory)),
    limit,
    // Grows from 5 to 10 to 15, counted from the current limit.
    showMore: (directory: string) => updateLimits((draft) => (draft[keyOf(directory)] = limit(directory) + PAGE_SIZE))
  }
}

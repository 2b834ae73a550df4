/*
 * Keeps the view settings of the review panel. The open state, the width and the expand mode go
 * through a persisted store, while the filter text lives in a plain signal, so each newly created
 * state starts with an empty filter. The returned getters read their source when called, which
 * keeps them reactive wherever they are used.
 */
import { createSignal } from "solid-js"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

export type ExpandMode = "expand" | "collapse"
export type ReviewPanelState = ReturnType<typeof createReviewPanelState>

export const SIDEBAR_WIDTH = { default: 240, min: 200, max: 480 }

/** The file browser shares the sidebar's width and whether it is open. */
export function createReviewPanelState() {
  const [stored, update, ready] = persisted<{ sidebarOpened: boolean; sidebarWidth: number; expandMode: ExpandMode }>(
    Persist.global("review-panel-v2"),
    { sidebarOpened: true, sidebarWidth: SIDEBAR_WIDTH.default, expandMode: "collapse" }
  )
  const [filter, setFilter] = createSignal("")
  // Limits a width before it is stored: 900 becomes 480, 50 becomes 200, and 300 stays.
  const clamp = (width: number) => Math.min(SIDEBAR_WIDTH.max, Math.max(SIDEBAR_WIDTH.min, width))

  return {
    sidebarOpened: () => stored.sidebarOpened,
    toggleSidebar: () => update((draft) => (draft.sidebarOpened = !draft.sidebarOpened)),
    sidebarWidth: () => stored.sidebarWidth,
    resizeSidebar: (width: number) => update((draft) => (draft.sidebarWidth = clamp(width))),
    /** Off until the stored width is loaded, which is applied without an animation. */
    sidebarTransition: () => ready(),
    filter,
    setFilter: (text: string) => void setFilter(text),
    expandMode: () => stored.expandMode,
    setExpandMode: (mode: ExpandMode) => update((draft) => (draft.expandMode = mode))
  }
}

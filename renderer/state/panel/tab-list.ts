// Pure functions on the list of the side panel's tabs.

/** The id of the tab for choosing a file. */
export const SESSION_OPEN_FILE_TAB = "open-file"

export interface SessionTabs {
  /** Never contains "review", which can only be `active`. */
  all: string[]
  active?: string | undefined
}

export interface SessionTabState {
  tabs: SessionTabs
  /** The preview tab, which the next opened tab replaces. */
  preview?: string | undefined
}

/**
 * A file tab takes the place of the preview and stays: "a? c" becomes "b c" when b is opened. The
 * tabs "review" and "context" leave the preview alone.
 */
export function openSessionTab(state: SessionTabState, tab: string): SessionTabState {
  if (tab !== "review" && tab !== "context") return { tabs: { all: placeTab(state, tab), active: tab } }
  const others = withoutTab(state.tabs.all, tab)
  return { tabs: { all: tab === "context" ? [tab, ...others] : others, active: tab }, preview: previewOf(state) }
}

/**
 * A tab that is already open for good stays so and closes the current preview. Any other tab
 * becomes the preview itself.
 */
export function previewSessionTab(state: SessionTabState, tab: string): SessionTabState {
  const staysOpen = state.tabs.all.includes(tab) && tab !== previewOf(state)
  return { tabs: { all: placeTab(state, tab), active: tab }, preview: staysOpen ? undefined : tab }
}

export function closeSessionTab(state: SessionTabState, tab: string): SessionTabState {
  const { all, active } = state.tabs
  // The review tab isn't in the list, so closing it only moves the focus to the first tab.
  if (tab === "review") return active === tab ? { ...state, tabs: { all, active: all[0] } } : state
  const index = all.indexOf(tab)
  const rest = withoutTab(all, tab)
  return {
    tabs: { all: rest, active: active === tab ? (all[index - 1] ?? all[index + 1] ?? rest[0]) : active },
    preview: state.preview === tab ? undefined : state.preview
  }
}

/**
 * Returns the list with `tab` in it and without any other preview, which is replaced in its own
 * position.
 */
function placeTab(state: SessionTabState, tab: string) {
  const { all } = state.tabs
  const preview = previewOf(state)
  if (all.includes(tab)) return preview === tab ? all : withoutTab(all, preview)
  return preview === undefined ? [...all, tab] : all.with(all.indexOf(preview), tab)
}

/**
 * A preview that is no longer listed counts as none, so `indexOf` in `placeTab` finds its tab.
 */
const previewOf = ({ tabs, preview }: SessionTabState) => tabs.all.find((tab) => tab === preview)

const withoutTab = (all: readonly string[], tab: string | undefined) => all.filter((other) => other !== tab)

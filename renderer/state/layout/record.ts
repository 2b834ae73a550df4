// The stored layout for one server: the sizes of panels, and the tabs and view of each session.

import { isRecord } from "#common/json.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { migrateLegacySessionStateKeys, type ServerScope } from "#renderer/platform/scope.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import type { ScrollPositions } from "#renderer/state/layout/session/scroll.ts"
import { normalizeSessionTab, normalizeSessionTabList } from "#renderer/state/layout/session/tabs.ts"
import type { SessionTabs } from "#renderer/state/panel/tab-list.ts"

const DEFAULT_SIDEBAR_WIDTH = 248
const DEFAULT_TERMINAL_HEIGHT = 280
export const DEFAULT_FILE_TREE_WIDTH = 184
const DEFAULT_SESSION_WIDTH = 360
const DEFAULT_REVIEW_PANEL_OPENED = false
/**
 * A stored width of exactly this value is taken as the old default, not as the user's choice.
 */
const FORMER_FILE_TREE_WIDTH = 260

/**
 * The type below is derived from this list, so a mode added here is also allowed in `SessionView`.
 */
export const REVIEW_MODES = ["git", "branch", "turn"] as const
export type ReviewMode = (typeof REVIEW_MODES)[number]

export interface SessionView {
  /** Scroll positions by tab. */
  scroll: ScrollPositions
  usedAt?: number
  todoCollapsed?: boolean
  reviewMode?: ReviewMode
  reviewFile?: string | undefined
  reviewOpen?: string[]
  pendingMessage?: string
  pendingMessageAt?: number
}

export interface LayoutRecord {
  /**
   * `workspaces` holds only explicit choices by worktree. A project that is missing there follows
   * `workspacesDefault`.
   */
  sidebar: { opened: boolean; width: number; workspaces: Record<string, boolean>; workspacesDefault: boolean }
  terminal: { height: number; opened: boolean }
  review: { diffStyle: "split" | "unified"; panelOpened: boolean }
  fileTree: { opened: boolean; width: number; tab: "changes" | "all" }
  session: { width: number }
  mobileSidebar: { opened: boolean }
  /** Both are indexed by session state key. */
  sessionTabs: Record<string, SessionTabs>
  sessionView: Record<string, SessionView>
  home: { selection: { server: string } }
}

/**
 * The scope determines where the record is kept, while `server` only fills in the initial
 * selection of the home page.
 */
export const createLayoutStorage = (scope: ServerScope, server: string) =>
  persisted<LayoutRecord>(
    { ...Persist.serverGlobal(scope, "layout", ["layout.v6"]), migrate: migrateLayout },
    {
      sidebar: { opened: false, width: DEFAULT_SIDEBAR_WIDTH, workspaces: {}, workspacesDefault: false },
      terminal: { height: DEFAULT_TERMINAL_HEIGHT, opened: false },
      review: { diffStyle: "split", panelOpened: DEFAULT_REVIEW_PANEL_OPENED },
      fileTree: { opened: false, width: DEFAULT_FILE_TREE_WIDTH, tab: "changes" },
      session: { width: DEFAULT_SESSION_WIDTH },
      mobileSidebar: { opened: false },
      sessionTabs: {},
      sessionView: {},
      home: { selection: { server } }
    }
  )

/**
 * Accepts a record of any age, including one that is already migrated. Each step returns its input
 * itself if there is nothing to change, and the comparison at the end relies on that.
 */
export function migrateLayout(stored: unknown) {
  if (!isRecord(stored)) return stored
  // The review gets the stored file tree, not the migrated one. `migrateFileTree` sets `opened` to
  // true, which would open the review for users who had both closed.
  const migrated = {
    sidebar: migrateSidebar(stored["sidebar"]),
    fileTree: migrateFileTree(stored["fileTree"]),
    review: migrateReview(stored["review"], stored["fileTree"]),
    sessionTabs: migrateSessionTabs(migrateLegacySessionStateKeys(stored["sessionTabs"])),
    sessionView: withoutDamagedViews(migrateLegacySessionStateKeys(stored["sessionView"]))
  }
  // Compares by identity, so a step that returned an equal copy would make the record look changed
  // on every start. A section that is missing stays undefined and counts as unchanged. Sections
  // without a step, such as the terminal, are copied as they are.
  return Object.entries(migrated).every(([name, value]) => value === stored[name]) ? stored : { ...stored, ...migrated }
}

/** Older versions had one switch for all projects. */
function migrateSidebar(sidebar: unknown) {
  // A boolean identifies the old form. For example, `workspaces: true` becomes an empty record
  // with `workspacesDefault: true`, so every project still shows its workspaces.
  if (!isRecord(sidebar) || typeof sidebar["workspaces"] !== "boolean") return sidebar
  return { ...sidebar, workspaces: {}, workspacesDefault: sidebar["workspaces"] }
}

function migrateFileTree(tree: unknown) {
  // A valid `tab` marks a tree that needs no migration, so a tree that the user closes later is
  // not opened again.
  if (!isRecord(tree) || tree["tab"] === "changes" || tree["tab"] === "all") return tree
  // A width of 300 is kept, while 260 or a value that is not a number becomes 184.
  const isChosen = typeof tree["width"] === "number" && tree["width"] !== FORMER_FILE_TREE_WIDTH
  return { ...tree, opened: true, tab: "changes", width: isChosen ? tree["width"] : DEFAULT_FILE_TREE_WIDTH }
}

/** In older versions, the review was open whenever the file tree was. */
function migrateReview(review: unknown, tree: unknown) {
  if (!isRecord(review) || typeof review["panelOpened"] === "boolean") return review
  // Without a usable value from the file tree, the panel gets the default, which is closed.
  const opened = isRecord(tree) ? tree["opened"] : undefined
  return { ...review, panelOpened: typeof opened === "boolean" ? opened : DEFAULT_REVIEW_PANEL_OPENED }
}

function migrateSessionTabs(sessions: unknown) {
  if (!isRecord(sessions)) return sessions
  const entries = Object.entries(sessions).map(([key, tabs]) => [key, normalizeStoredSessionTabs(key, tabs)] as const)
  // Returns the old object if no session changed, so that `migrateLayout` can recognize an
  // unchanged record.
  return entries.every(([key, tabs]) => tabs === sessions[key]) ? sessions : Object.fromEntries(entries)
}

/** Drops damaged records, which would prevent their session from being shown. */
function withoutDamagedViews(sessions: unknown) {
  // For example, a view stored as 7 is removed, while the tabs of the same session stay, since
  // they are in a separate record.
  if (!isRecord(sessions) || Object.values(sessions).every(isRecord)) return sessions
  return Object.fromEntries(Object.entries(sessions).filter(([, view]) => isRecord(view)))
}

function normalizeStoredSessionTabs(key: string, tabs: unknown) {
  // Without a list, the session keeps an empty one, so code that reads `all` still finds an array.
  if (!isRecord(tabs) || !Array.isArray(tabs["all"])) return { all: [] }
  const texts = tabs["all"].filter((tab) => typeof tab === "string")
  const all = normalizeSessionTabList(key, texts)
  const active = typeof tabs["active"] === "string" ? normalizeSessionTab(key, tabs["active"]) : undefined
  // Compares with the unfiltered list, so a removed value or a merged duplicate counts as a
  // change. Otherwise the same object is returned, which `migrateSessionTabs` checks for.
  return active === tabs["active"] && sameItems<unknown>(all, tabs["all"]) ? tabs : { all, active }
}

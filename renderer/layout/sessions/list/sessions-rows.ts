// Turns the sidebar's groups into a flat list of rows for the virtual list.

import { NO_PROJECT, projectOf, type SidebarProject, sidebarProjects } from "#renderer/layout/sessions/list/projects.ts"
import type { SidebarOrganizationRecord } from "#renderer/layout/sessions/organization.ts"
import { type DraftTab, tabKey } from "#renderer/state/tabs/window-tab.ts"
import { compareSessionTime, type ListedSession } from "#renderer/sync/mirror/home.ts"

export type SidebarGroup =
  | { key: string; kind: "pinned" | "projects" | "archived" }
  | { key: string; kind: "section"; name: string }
  | { key: string; kind: "project"; project: SidebarProject }

/** The key of a session's row is the session's id. */
export type SidebarRow = { key: string; group: SidebarGroup } & (
  | { kind: "heading" }
  | { kind: "project"; project: SidebarProject }
  | { kind: "empty" | "more"; project: SidebarProject }
  | { kind: "session"; session: ListedSession }
  | { kind: "draft"; draft: DraftTab }
)

export interface RowsInput {
  /** Sorted with the latest first. */
  sessions: readonly ListedSession[]
  /** Archived on the server, for example from a conversation's header. */
  archived: readonly ListedSession[]
  opened: Parameters<typeof sidebarProjects>[1]
  organization: Omit<SidebarOrganizationRecord, "unread">
  /** Latest first. */
  drafts: readonly DraftTab[]
  expanded: (directory: string) => boolean
  limit: (directory: string) => number
  showsArchive: boolean
  /** Until the sessions are loaded, no project is shown as empty, and no archived session as missing. */
  loaded: boolean
}

/** Each session gets one row: in the archive, or else among the pinned ones, in its section, or in its project. */
export function sidebarRows(input: RowsInput): SidebarRow[] {
  const { sessions, organization, drafts } = input
  const sessionsByID = new Map([...sessions, ...input.archived].map((session) => [session.id, session]))
  const placed = new Set<string>()
  const takeUnplaced = (candidates: readonly ListedSession[]) =>
    candidates.filter(({ id }) => !placed.has(id) && placed.add(id))

  // The server lists all its sessions, so a missing one was deleted while no window was connected.
  const locallyArchived = Object.values(organization.archived).flatMap(
    (stored) => sessionsByID.get(stored.id) ?? (input.loaded ? [] : stored)
  )
  const archived = takeUnplaced([...locallyArchived, ...input.archived])
  const pinned = takeUnplaced(organization.pinned.flatMap((id) => sessionsByID.get(id) ?? []))
  const bySection = Map.groupBy(sessions, ({ id }) => organization.placements[id])
  const sections = organization.sections.flatMap(({ id, name }) =>
    groupWithHeading({ key: `section:${id}`, kind: "section", name }, takeUnplaced(bySection.get(id) ?? []))
  )
  const projects = sidebarProjects(sessions, [
    ...input.opened,
    ...drafts.map(({ directory }) => ({ worktree: directory }))
  ])
  const archive = groupWithHeading({ key: "archived", kind: "archived" }, archived.sort(compareSessionTime))

  return [
    ...groupWithHeading({ key: "pinned", kind: "pinned" }, pinned),
    ...sections,
    heading({ key: "projects", kind: "projects" }),
    ...projects.flatMap((project) => projectRows(project, takeUnplaced(project.sessions), input)),
    ...(input.showsArchive ? archive : archive.slice(0, 1))
  ]
}

/** Returns the session to show after this one is removed: the next or else the previous one, never an archived one. */
export function sessionAfter(rows: readonly SidebarRow[], sessionID: string) {
  const listed = rows.flatMap((row) => (row.kind === "session" && row.group.kind !== "archived" ? row.session : []))
  const index = listed.findIndex(({ id }) => id === sessionID)
  return listed[index + 1] ?? listed[index - 1]
}

function projectRows(project: SidebarProject, ordinary: readonly ListedSession[], input: RowsInput): SidebarRow[] {
  const { directory } = project
  const group: SidebarGroup = { key: `project:${directory}`, kind: "project", project }
  const drafts = input.drafts.filter((draft) => projectOf(draft.directory) === directory)
  const isEmpty = drafts.length === 0 && ordinary.length === 0
  if (isEmpty && directory === NO_PROJECT) return []

  const rows: SidebarRow[] = [{ key: group.key, group, kind: "project", project }]
  if (!input.expanded(directory)) return rows
  const limit = input.limit(directory)
  rows.push(...drafts.map((draft): SidebarRow => ({ key: tabKey(draft), group, kind: "draft", draft })))
  rows.push(...sessionRows(group, ordinary.slice(0, limit)))
  if (isEmpty && input.loaded) rows.push({ key: `empty:${directory}`, group, kind: "empty", project })
  if (ordinary.length > limit) rows.push({ key: `more:${directory}`, group, kind: "more", project })
  return rows
}

const groupWithHeading = (group: SidebarGroup, sessions: readonly ListedSession[]) =>
  sessions.length > 0 ? [heading(group), ...sessionRows(group, sessions)] : []

const heading = (group: SidebarGroup): SidebarRow => ({ key: group.key, group, kind: "heading" })

const sessionRows = (group: SidebarGroup, sessions: readonly ListedSession[]) =>
  sessions.map((session): SidebarRow => ({ key: session.id, group, kind: "session", session }))

import { isRecord } from "#common/json.ts"
import { draftHref, type LayoutRoute, sessionHref } from "#renderer/state/route/address.ts"

export interface SessionTab {
  type: "session"
  server: string
  sessionId: string
}

/** A conversation that has no session on the server yet. */
export interface DraftTab {
  type: "draft"
  server: string
  draftID: string
  directory: string
  worktree?: string | undefined
}

export type WindowTab = SessionTab | DraftTab

export const draftKey = (draftID: string) => `draft:${draftID}`

export const tabKey = (tab: WindowTab) =>
  tab.type === "draft" ? draftKey(tab.draftID) : `session:${tab.server}:${tab.sessionId}`

export const tabHref = (tab: WindowTab) =>
  tab.type === "draft" ? draftHref(tab.draftID) : sessionHref(tab.server, tab.sessionId)

export const indexOfTab = (tabs: readonly WindowTab[], key: string) => tabs.findIndex((tab) => tabKey(tab) === key)

export function isRouted(tab: WindowTab, route: LayoutRoute) {
  if (tab.type === "draft") return route.type === "draft" && route.draftID === tab.draftID
  return route.type === "session" && route.sessionId === tab.sessionId && (route.server ?? tab.server) === tab.server
}

/** Returns the tab to show after closing one: the next remaining tab, or the previous one. */
export const nextTabAfterClose = (tabs: readonly WindowTab[], index: number, staysOpen: (tab: WindowTab) => boolean) =>
  tabs.slice(index + 1).find(staysOpen) ?? tabs.slice(0, index).findLast(staysOpen)

export function migrateTabs(stored: unknown, fallbackServer: string): WindowTab[] {
  const tabs = Array.isArray(stored) ? stored.flatMap((tab) => readTab(tab, fallbackServer) ?? []) : []
  return [...new Map(tabs.map((tab) => [tabKey(tab), tab])).values()]
}

export function readTab(stored: unknown, fallbackServer: string): WindowTab | undefined {
  if (!isRecord(stored)) return undefined
  const { type, server = fallbackServer, sessionId, draftID, directory, worktree } = stored
  if (typeof server !== "string") return undefined
  if (type === "session") return typeof sessionId === "string" ? { type, server, sessionId } : undefined
  if (type !== "draft" || typeof draftID !== "string" || typeof directory !== "string") return undefined
  if (worktree === undefined) return { type, server, draftID, directory }
  return typeof worktree === "string" ? { type, server, draftID, directory, worktree } : undefined
}

// The event that tells the window's tabs that sessions were deleted or archived.

import { isRecord } from "#common/json.ts"

export const SESSION_TABS_REMOVED_EVENT = "kestrune:session-tabs-removed"

export interface RemovedSessions {
  /** If undefined, the tabs are closed for every server, because session ids are unique. */
  server?: string | undefined
  directory: string
  sessionIDs: readonly string[]
}

export function notifySessionTabsRemoved(detail: RemovedSessions) {
  dispatchEvent(new CustomEvent(SESSION_TABS_REMOVED_EVENT, { detail }))
}

export function readSessionTabsRemovedDetail(event: Event): RemovedSessions | undefined {
  const detail: unknown = event instanceof CustomEvent ? event.detail : undefined
  if (!isRecord(detail)) return undefined
  const { server, directory, sessionIDs } = detail
  if (typeof directory !== "string" || !Array.isArray(sessionIDs)) return undefined
  if (server !== undefined && typeof server !== "string") return undefined
  const ids = sessionIDs.filter((id) => typeof id === "string")
  return ids.length > 0 ? { server, directory, sessionIDs: ids } : undefined
}

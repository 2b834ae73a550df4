// Decides which sessions the list of a directory keeps.

import type { Session } from "#common/records/session.ts"
import { byId } from "#renderer/sync/read/sorted.ts"

export const SESSION_RECENT_WINDOW = 12 * 60 * 60 * 1000
export const SESSION_RECENT_LIMIT = 40

export const isArchived = (session: Session) => session.time.archived !== undefined

const compareSessionRecent = (a: Session, b: Session) => b.time.updated - a.time.updated || byId(a, b)

/** Keeps the newest `limit` roots and some other recent ones, their children, all recent children, and `needed`. */
export function trimSessions(
  sessions: readonly Session[],
  options: { limit: number; needed: ReadonlySet<string>; now?: number }
) {
  const limit = Math.max(0, options.limit)
  const cutoff = (options.now ?? Date.now()) - SESSION_RECENT_WINDOW
  const isRecent = (session: Session) => session.time.updated > cutoff

  const unarchived = sessions.filter((session) => session.id && !isArchived(session))
  const roots = unarchived.filter((session) => !session.parentID).sort(compareSessionRecent)
  const recent = roots.slice(limit, limit + SESSION_RECENT_LIMIT).filter(isRecent)
  const keptRoots = new Set([...roots.slice(0, limit), ...recent].map((session) => session.id))

  const isKept = (session: Session) =>
    options.needed.has(session.id) ||
    (session.parentID ? keptRoots.has(session.parentID) || isRecent(session) : keptRoots.has(session.id))
  return unarchived.filter(isKept).sort(byId)
}

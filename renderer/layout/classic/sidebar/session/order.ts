import type { Session } from "#common/records/session.ts"
import { isArchived } from "#renderer/sync/directory/trim.ts"
import { byId } from "#renderer/sync/read/sorted.ts"

/** Running sessions change all the time, and would keep swapping places. */
const SETTLED_AFTER_MS = 60_000

/** Sorts the root sessions: first those changed in the last minute, by creation time, then the others, latest first. */
export function sortedRootSessions(sessions: readonly Session[], now: number) {
  const rankOf = ({ time }: Session) => (Math.abs(now - time.updated) < SETTLED_AFTER_MS ? Infinity : time.updated)
  return sessions
    .filter((session) => !session.parentID && !isArchived(session))
    .map((session) => ({ session, rank: rankOf(session) }))
    .sort((a, b) => (a.rank === b.rank ? byAge(a.session, b.session) : b.rank - a.rank))
    .map(({ session }) => session)
}

const byAge = (a: Session, b: Session) => b.time.created - a.time.created || byId(a, b)

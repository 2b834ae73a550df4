// A cache for session records with a limited size, and the search for the root of a session.

import { unwrap } from "solid-js/store"
import type { Session } from "#common/records/session.ts"
import { overwrite, snapshot } from "#renderer/kit/state.ts"
import { setList } from "#renderer/sync/read/sorted.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import { sessionNotFoundError } from "#renderer/sync/session/error.ts"
import { isRecordEvent } from "#renderer/sync/session/events.ts"
import type { SessionServices } from "#renderer/sync/session/services.ts"

/**
 * The cache can grow beyond this number while too many of its sessions are preserved.
 */
export const sessionInfoLimit = 1000

/**
 * For a session without a parent, both fields are the same session.
 */
interface Lineage {
  readonly session: Session
  readonly root: Session
}

export function createRecords(
  { data, update, journal, reader }: SessionServices,
  owner: { idsInUse: () => Iterable<string>; onMissing: (sessionID: string) => void }
) {
  // The plain object, so that effects which call these functions don't track what they read.
  const unwrapped = unwrap(data.info)
  /** The ids of the cached sessions, least recently used first. */
  const recentIDs = new Set<string>()
  // Doubles as the permission to cache: an answer is remembered only while its own promise is
  // still in this map.
  const requests = new Map<string, Promise<Session>>()

  function remember(session: Session) {
    update((draft) => {
      const known = draft.info[session.id]
      if (known) overwrite(known, snapshot(session))
      else draft.info[session.id] = snapshot(session)
      // The changes of a session are only available in its record.
      if (session.summary?.diffs) setList(draft.session_diff, session.id, snapshot([...session.summary.diffs]))
    })
    // A set keeps the order of insertion, and adding an existing id doesn't move it. Deleting it
    // first puts it at the end, as the most recently used.
    recentIDs.delete(session.id)
    recentIDs.add(session.id)
    if (recentIDs.size > sessionInfoLimit) evictOldRecords(session.id)
    return session
  }

  // Goes from the least recently used record to the newest and stops as soon as the limit is met.
  // With 1001 records of which the oldest is in use, the second oldest is removed if nothing
  // preserves it.
  function evictOldRecords(newest: string) {
    const preserved = withAncestors([newest, ...owner.idsInUse(), ...requests.keys()])
    for (const id of recentIDs) {
      if (recentIDs.size <= sessionInfoLimit) return
      if (!preserved.has(id)) forget(id)
    }
  }

  function withAncestors(ids: Iterable<string>) {
    // The loop also visits ids that are added while it runs, so it climbs from parent to parent.
    // An id is added once, so a cycle ends, and so does a chain whose next record isn't cached.
    const family = new Set(ids)
    for (const id of family) {
      const parentID = unwrapped[id]?.parentID
      if (parentID) family.add(parentID)
    }
    return family
  }

  function forget(sessionID: string) {
    recentIDs.delete(sessionID)
    update((draft) => {
      delete draft.info[sessionID]
      delete draft.session_diff[sessionID]
    })
  }

  // Answers from the cache with a copy, unless forced. A running request is shared even with
  // forced callers, so there is one current request for a session at a time.
  function resolve(sessionID: string, options?: { force?: boolean | undefined }): Promise<Session> {
    const known = unwrapped[sessionID]
    if (known && !options?.force) return Promise.resolve(snapshot(known))
    const pending = requests.get(sessionID)
    if (pending) return pending

    const isCurrent = () => requests.get(sessionID) === request
    const request: Promise<Session> = read(sessionID, isCurrent).finally(
      () => isCurrent() && requests.delete(sessionID)
    )
    requests.set(sessionID, request)
    return request
  }

  const read = (sessionID: string, isCurrent: () => boolean) =>
    journal.recordDuring(
      (event) => isRecordEvent(event) && event.properties.info.id === sessionID,
      async (events) => {
        const answer = await reader.session(sessionID).catch((failure: unknown) => {
          // A 404 becomes an undefined answer, so that an event recorded meanwhile can still
          // supply the session. Other failures reject the request.
          if (serverErrorStatus(failure) !== 404) throw failure
        })
        const newest = events.findLast(isRecordEvent)
        // The newest event wins over the answer. After a deletion, the session counts as missing
        // even if the answer still contains it.
        const session = newest?.type === "session.deleted" ? undefined : (newest?.properties.info ?? answer)
        if (session) return isCurrent() ? remember(session) : session
        owner.onMissing(sessionID)
        throw sessionNotFoundError(sessionID)
      }
    )

  // Reads the tracked data, so a reactive caller runs again when a missing ancestor arrives. Until
  // the whole chain is cached, the result is undefined.
  function peekLineage(sessionID: string): Lineage | undefined {
    const session = data.info[sessionID]
    const visited = new Set([sessionID])
    let root = session
    while (root?.parentID) root = data.info[assertNoCycle(visited, root.parentID)]
    return session && root && { session, root }
  }

  async function resolveLineage(sessionID: string): Promise<Lineage> {
    const session = await resolve(sessionID)
    const visited = new Set([sessionID])
    let root = session
    // Each parent is known only once its child is loaded, so the requests run one after another.
    while (root.parentID) root = await resolve(assertNoCycle(visited, root.parentID))
    return { session, root }
  }

  return {
    remember,
    forget,
    resolve,
    withAncestors,
    lineage: { peek: peekLineage, resolve: resolveLineage },
    /** Callers that already wait still get the record, but it is not cached. */
    ignoreRequest: (sessionID: string) => void requests.delete(sessionID)
  }
}

/**
 * The set starts with the session itself. If x has the parent y and y has the parent x, y is added
 * first, and then x throws instead of looping forever.
 */
function assertNoCycle(visited: Set<string>, parentID: string) {
  if (visited.has(parentID)) throw new Error(`Session parent cycle: ${parentID}`)
  visited.add(parentID)
  return parentID
}

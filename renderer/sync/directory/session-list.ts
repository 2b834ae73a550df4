// The list of a directory's sessions. It is loaded up to a limit, and updated by events.

import { batch } from "solid-js"
import { unwrap } from "solid-js/store"
import type { Session } from "#common/records/session.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import { overwrite, snapshot, type State } from "#renderer/kit/state.ts"
import type { DirectoryData } from "#renderer/sync/directory/data.ts"
import type { DirectoryServices } from "#renderer/sync/directory/services.ts"
import { isArchived, SESSION_RECENT_LIMIT, trimSessions } from "#renderer/sync/directory/trim.ts"
import { findById, removeById, upsert } from "#renderer/sync/read/sorted.ts"
import { isRecordEvent, type RecordEvent } from "#renderer/sync/session/events.ts"

export function createSessionList(key: string, [store, update]: State<DirectoryData>, services: DirectoryServices) {
  const { session: sessions, reader, queryClient, queryOptions } = services
  const unwrapped = unwrap(store)
  /** The highest limit so far. */
  let loadedLimit = 0
  let state: "unread" | "fresh" | "stale" = "unread"
  let queue: Promise<unknown> = Promise.resolve()

  /** Also compares the real path, if the directory was opened through a symbolic link. */
  const isThisDirectory = (directory: string) => [key, pathKey(unwrapped.path.directory)].includes(pathKey(directory))
  const retainedLimit = (requestedLimit = 0) => Math.max(unwrapped.limit, loadedLimit, requestedLimit)
  const trimList = (list: readonly Session[]) =>
    trimSessions(list, { limit: retainedLimit(), needed: sessions.neededIDs() })

  /** Runs one read at a time. Waiting calls are skipped if the previous read was sufficient. */
  function load(limit?: number) {
    const done = queue.then(() => (state === "fresh" && loadedLimit >= retainedLimit(limit) ? undefined : read(limit)))
    queue = Promise.allSettled([done])
    return done
  }

  const read = (requestedLimit?: number) =>
    sessions.journal.recordDuring(isRecordEvent, async (events) => {
      const limit = retainedLimit(requestedLimit)
      // Set before the read, so that `markStale` has an effect during the read.
      state = "fresh"
      const queryFn = () => readRoots(limit + SESSION_RECENT_LIMIT)
      const answer = await queryClient.fetchQuery({ ...queryOptions.sessions(key), queryFn }).catch((failure) => {
        state = "stale"
        throw failure
      })

      const current = new Map(answer.roots.map((session) => [session.id, session]))
      for (const event of events.filter(isRecordEvent)) {
        const { info } = event.properties
        if (isListed(event)) current.set(info.id, info)
        else current.delete(info.id)
      }
      const needed = sessions.neededIDs()
      // Keeps what the response leaves out: child sessions, and needed roots beyond the limit.
      const omitted = unwrapped.session.filter(
        ({ id, parentID }) => !current.has(id) && (parentID || (answer.hasMore && needed.has(id)))
      )
      loadedLimit = limit
      const trimmedList = trimList([...current.values(), ...omitted])
      batch(() => {
        for (const session of trimmedList) if (current.has(session.id)) sessions.remember(session)
        update((draft) => {
          overwrite(draft.session, snapshot(trimmedList))
          draft.sessionTotal = countRoots([...current.values()]) + Number(answer.hasMore)
        })
      })
    })

  /** The server includes archived sessions in the limit, so it is raised until there are enough others. */
  async function readRoots(minCount: number) {
    for (let limit = minCount; ; limit *= 4) {
      const { data, limited } = await reader.rootSessions(key, limit)
      const roots = data.filter((session) => !isArchived(session))
      const hasMore = limited && data.length >= limit
      if (!hasMore || roots.length >= minCount - SESSION_RECENT_LIMIT) return { roots, hasMore }
    }
  }

  const isListed = ({ type, properties: { info } }: RecordEvent) =>
    type !== "session.deleted" && !isArchived(info) && isThisDirectory(info.directory)

  function apply(event: RecordEvent) {
    const { info } = event.properties
    const isKnown = findById(unwrapped.session, info.id) !== undefined
    if (!isKnown && !isListed(event)) return
    update((draft) => {
      if (!isListed(event)) {
        removeById(draft.session, info.id)
        if (!info.parentID) draft.sessionTotal = Math.max(0, unwrapped.sessionTotal - 1)
        return
      }
      upsert(draft.session, info)
      if (isKnown) return
      overwrite(draft.session, trimList(unwrapped.session))
      const added = Number(event.type === "session.created" && !info.parentID)
      draft.sessionTotal = Math.max(unwrapped.sessionTotal + added, countRoots(unwrapped.session))
    })
  }

  /** Adds a session of this directory, regardless of its age. */
  function addSession(session: Session) {
    if (isThisDirectory(session.directory) && !isArchived(session)) update((draft) => upsert(draft.session, session))
  }

  function markStale() {
    if (state === "fresh") state = "stale"
  }

  return {
    load,
    apply,
    addSession,
    isThisDirectory,
    markStale,
    isStale: () => state === "stale",
    reset: () => void (state = "unread")
  }
}

const countRoots = (sessions: readonly Session[]) => sessions.filter((session) => !session.parentID).length

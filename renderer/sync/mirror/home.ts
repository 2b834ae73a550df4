// The root sessions of all projects of a server, for the sidebar: read in pages, then kept current by events.

import type { QueryClient } from "@tanstack/solid-query"
import { createSignal, untrack } from "solid-js"
import type { Session } from "#common/session.ts"
import { isArchived } from "#renderer/sync/directory/trim.ts"
import { normalizeSessionInfo } from "#renderer/sync/read/normalize.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import type { RecordEvent } from "#renderer/sync/session/events.ts"

export const HOME_V2_SESSION_PAGE_LIMIT = 200

export interface HomeSessionIndex {
  readonly sessions: readonly Session[]
  /** The number of the last event that `sessions` has seen. */
  readonly eventSequence: number
}

/** The events that arrived while the index was being read. */
export interface HomeEventLog {
  readonly sequence: number
  readonly entries: readonly { readonly sequence: number; readonly event: RecordEvent }[]
}

export async function loadHomeSessionIndex(
  list: ServerApi["session"]["list"],
  eventSequence = 0,
  signal?: AbortSignal
): Promise<HomeSessionIndex> {
  const sessions: Session[] = []
  let cursor: string | undefined
  do {
    const page = await list({ limit: HOME_V2_SESSION_PAGE_LIMIT, order: "desc", cursor }, signal && { signal })
    sessions.push(...page.data.map(normalizeSessionInfo).filter(isListed))
    cursor = page.data.length < HOME_V2_SESSION_PAGE_LIMIT ? undefined : page.cursor.next
  } while (cursor !== undefined)
  return { sessions, eventSequence }
}

export function createHomeSessionIndexCache(queryClient: QueryClient, scope: string) {
  const indexKey = [scope, null, "homeSessions"] as const
  const eventsKey = [scope, null, "homeSessionEvents"] as const
  // Without a reader the cache would drop the log in the middle of a read, and its numbers would start again.
  queryClient.setQueryDefaults(eventsKey, { gcTime: Infinity })
  const [removed, setRemoved] = createSignal<ReadonlySet<string>>(new Set())

  const log = () => queryClient.getQueryData<HomeEventLog>(eventsKey) ?? { sequence: 0, entries: [] }
  const setLog = (next: HomeEventLog) => void queryClient.setQueryData(eventsKey, next)
  const changeIndex = (change: (index: HomeSessionIndex) => HomeSessionIndex) =>
    void queryClient.setQueryData<HomeSessionIndex>(indexKey, (index) => index && change(index))

  function apply(event: RecordEvent) {
    const query = queryClient.getQueryState(indexKey)
    if (!query) return
    const sequence = log().sequence + 1
    const extended = { sequence, entries: [...log().entries, { sequence, event }] }
    if (query.fetchStatus !== "idle") return setLog(extended)
    changeIndex((index) => ({ sessions: fold(index, extended), eventSequence: sequence }))
    setLog({ sequence, entries: [] })
  }

  function remove(sessionID: string) {
    setRemoved(new Set(untrack(removed)).add(sessionID))
    changeIndex((index) => ({ ...index, sessions: index.sessions.filter(({ id }) => id !== sessionID) }))
  }

  return {
    queryClient,
    indexKey,
    eventsKey,
    apply,
    remove,
    eventSequence: () => log().sequence,
    /** A read that began at `sequence` has ended: it has seen the events up to there. */
    complete: (sequence: number) =>
      setLog({ ...log(), entries: log().entries.filter((entry) => entry.sequence > sequence) }),
    sessions: (index?: HomeSessionIndex, events?: HomeEventLog) =>
      index ? fold(index, events).filter(({ id }) => !removed().has(id)) : [],
    /** After a gap in the event stream. An index that nobody shows is read when somebody next does. */
    async refresh() {
      await queryClient.cancelQueries({ queryKey: indexKey })
      await queryClient.invalidateQueries({ queryKey: indexKey })
    }
  }
}

/** Never changes `sessions` in place. */
function applyHomeSessionEvent(sessions: readonly Session[], { type, properties: { info } }: RecordEvent) {
  const index = sessions.findIndex(({ id }) => id === info.id)
  if (type === "session.deleted" || !isListed(info)) return index < 0 ? sessions : sessions.toSpliced(index, 1)
  return index < 0 ? [...sessions, info] : sessions.with(index, info)
}

const fold = (index: HomeSessionIndex, log?: HomeEventLog) =>
  (log?.entries ?? [])
    .filter((entry) => entry.sequence > index.eventSequence)
    .reduce((sessions, entry) => applyHomeSessionEvent(sessions, entry.event), index.sessions)

const isListed = (session: Session) => !session.parentID && !isArchived(session)

// The sessions of all projects of a server for the sidebar, without child sessions. Loaded once, and updated by events.

import { batch, createMemo, createSignal, onCleanup, untrack } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { isArchived } from "#renderer/sync/directory/trim.ts"
import { byId } from "#renderer/sync/read/sorted.ts"
import type { RecordEvent } from "#renderer/sync/session/events.ts"

/** The part of a session that a list shows. The other fields change with every step of a turn. */
export interface ListedSession {
  readonly id: string
  readonly directory: string
  readonly title: string
  readonly time: { readonly updated: number }
}

export const toListed = ({ id, directory, title, time }: ListedSession): ListedSession => ({
  id,
  directory,
  title,
  time: { updated: time.updated }
})

/** The latest first. Their identifiers are in this order too. */
export const compareSessionTime = (a: ListedSession, b: ListedSession) => b.time.updated - a.time.updated || byId(a, b)

export function createHomeSessionIndexCache(read: (signal: AbortSignal) => Promise<readonly Session[]>) {
  const unarchivedSessions = new Map<string, ListedSession>()
  const archivedSessions = new Map<string, ListedSession>()
  /** The ids of deleted sessions, which late responses and events must not add again. */
  const deleted = new Set<string>()
  const [changes, announceChange] = createSignal(undefined, { equals: false })
  const [status, setStatus] = createSignal<"stale" | "loading" | "loaded" | "failed">("stale")
  let currentLoad: { controller: AbortController; newerSessions: Session[] } | undefined
  let watchers = 0
  onCleanup(() => currentLoad?.controller.abort())

  const listOf = (sessions: typeof unarchivedSessions) =>
    createMemo((): readonly ListedSession[] => {
      changes()
      return [...sessions.values()].sort(compareSessionTime)
    })

  /** Loads the list if necessary, and keeps it up to date until the reactive owner is disposed. */
  function watch() {
    watchers++
    onCleanup(() => watchers--)
    if (["stale", "failed"].includes(untrack(status))) void load()
  }

  /** Called after a failure or missed events. Without watchers, the list is only loaded when it is next shown. */
  async function refresh() {
    currentLoad?.controller.abort()
    currentLoad = undefined
    if (watchers > 0) await load()
    else setStatus("stale")
  }

  async function load() {
    const { controller, newerSessions } = (currentLoad = {
      controller: new AbortController(),
      newerSessions: new Array<Session>()
    })
    setStatus("loading")
    try {
      const answer = await read(controller.signal)
      if (controller.signal.aborted) return
      unarchivedSessions.clear()
      archivedSessions.clear()
      for (const session of [...answer, ...newerSessions]) storeSession(session)
      currentLoad = undefined
      batch(() => {
        announceChange()
        setStatus("loaded")
      })
    } catch (error) {
      if (controller.signal.aborted) return
      console.warn("Could not read the list of sessions", error)
      currentLoad = undefined
      setStatus("failed")
    }
  }

  function apply({ type, properties: { info } }: RecordEvent) {
    if (type === "session.deleted") remove(info.id)
    else remember(info)
  }

  function remember(session: Session) {
    currentLoad?.newerSessions.push(session)
    if (storeSession(session)) announceChange()
  }

  function remove(sessionID: string) {
    deleted.add(sessionID)
    if (removeFromLists(sessionID)) announceChange()
  }

  /** Returns whether a list has changed. */
  function storeSession(session: Session) {
    const { id, directory, title, time } = session
    if (session.parentID || deleted.has(id)) return removeFromLists(id)
    const list = isArchived(session) ? archivedSessions : unarchivedSessions
    const before = list.get(id)
    if (before?.directory === directory && before.title === title && before.time.updated === time.updated) return false
    removeFromLists(id)
    list.set(id, toListed(session))
    return true
  }

  const removeFromLists = (sessionID: string) =>
    unarchivedSessions.delete(sessionID) || archivedSessions.delete(sessionID)

  return {
    sessions: listOf(unarchivedSessions),
    /** The server's archive. The sidebar also has an archive of its own. */
    archived: listOf(archivedSessions),
    status,
    watch,
    refresh,
    apply,
    remember,
    remove
  }
}

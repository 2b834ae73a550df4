// Passes the events of a server on to the stores, and reloads data after the event stream was interrupted.

import { batch, createSignal } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import type { Directory } from "#renderer/sync/directory/directory.ts"
import type { createGapWatch } from "#renderer/sync/mirror/gap.ts"
import type { createHomeSessionIndexCache } from "#renderer/sync/mirror/home.ts"
import type { createRefreshQueue } from "#renderer/sync/mirror/refresh-queue.ts"
import type { createServerData } from "#renderer/sync/mirror/server-data.ts"
import type { SessionReader } from "#renderer/sync/read/reader.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"
import { isMessageEvent, isRecordEvent } from "#renderer/sync/session/events.ts"
import type { ServerSession } from "#renderer/sync/session/session-store.ts"

export function createDispatcher(mirror: {
  session: ServerSession
  reader: Pick<SessionReader, "follow" | "statuses">
  directories: () => readonly Directory[]
  server: ReturnType<typeof createServerData>
  home: ReturnType<typeof createHomeSessionIndexCache>
  queue: ReturnType<typeof createRefreshQueue>
  gaps: ReturnType<typeof createGapWatch>
  refreshProviders: () => Promise<void>
}) {
  const { session, directories, server, home, queue } = mirror
  const [isActivityKnown, setActivityKnown] = createSignal(false)

  function dispatch(name: string, event: ServerEvent) {
    // Most events are about messages, which only concern the session store.
    if (isMessageEvent(event)) return session.apply(event)
    batch(() => {
      if (event.current) mirror.reader.follow?.(event.current)
      session.apply(event, name === "global" ? undefined : name)
      if (isRecordEvent(event)) {
        home.apply(event)
        // Informs all directories, because the event can come from another one than that of the session.
        for (const directory of directories()) directory.list.apply(event)
      }
      applyToServer(name, event)
      for (const directory of directories()) if (directory.list.isThisDirectory(name)) directory.apply(event)
    })
  }

  function applyToServer(name: string, event: ServerEvent) {
    switch (event.type) {
      case "server.connected":
        return mirror.gaps.onConnected() && reloadAfterGap()
      case "global.disposed":
        return reloadAll()
      case "project.updated":
        return server.setProject(event.properties)
      case "config.updated":
      case "agent.updated":
      case "project.directories.updated":
        return name === "global" && queue.refresh()
      case "catalog.updated":
      case "catalox.refreshed":
      case "integration.connection.updated":
        return inBackground(mirror.refreshProviders())
      case "permission.asked":
      case "question.asked":
        return inBackground(listLineage(event.properties.sessionID))
      case "session.renamed":
        return patchSession(event.properties.sessionID, ({ time }) => ({
          title: event.properties.title,
          time: { ...time, updated: event.current?.created ?? Date.now() }
        }))
      case "session.usage.updated": {
        const { sessionID, cost, tokens } = event.properties
        return patchSession(sessionID, () => ({ cost, tokens }))
      }
      case "session.moved":
      case "session.next.moved":
      case "session.forked":
      case "session.revert.staged":
      case "session.revert.cleared":
      case "session.revert.committed":
        return inBackground(session.resolve(event.properties.sessionID, { force: true }).then(dispatchUpdate))
      default:
        return undefined
    }
  }

  function patchSession(sessionID: string, patch: (known: Session) => Partial<Session>) {
    const known = session.get(sessionID)
    if (known) dispatchUpdate({ ...known, ...patch(known) })
  }

  /** Reloads everything after missed events, beginning with visible and running sessions. */
  function reloadAfterGap() {
    void home.refresh()
    for (const reload of session.reloadStale()) inBackground(reload)
    for (const directory of directories()) {
      directory.list.markStale()
      if (directory.list.isStale()) void directory.loadSessions()
    }
    reloadAll()
  }

  function reloadAll() {
    // Includes sessions in directories that are not open.
    const busy = new Set([...session.activity.active().values()].map(pathKey))
    for (const key of busy) inBackground(refreshActivity(key))
    inBackground(findActivity(busy))
    queue.refresh()
    for (const directory of directories()) if (directory.isActive()) queue.push(directory.key)
  }

  /** Loads the open requests of running sessions in directories that are not open. */
  async function findActivity(known: ReadonlySet<string> = new Set()) {
    const running = Object.keys(await mirror.reader.statuses()).map((id) => session.resolve(id))
    const found = (await Promise.allSettled(running)).flatMap((outcome) =>
      outcome.status === "fulfilled" ? pathKey(outcome.value.directory) : []
    )
    const isOpen = (key: string) => directories().some(({ isActive, list }) => isActive() && list.isThisDirectory(key))
    const otherDirectories = [...new Set(found)].filter((key) => !known.has(key) && !isOpen(key))
    await Promise.all(otherDirectories.map(refreshActivity))
    setActivityKnown(true)
  }

  async function refreshActivity(directory: string) {
    try {
      await session.activity.refresh(directory)
    } finally {
      for (const sessionID of session.activity.active().keys()) inBackground(listLineage(sessionID))
    }
  }

  /** Lists a session and its ancestors, so that a conversation finds the requests of its subagents. */
  async function listLineage(sessionID: string) {
    await session.lineage.resolve(sessionID)
    for (let link = session.get(sessionID); link; link = link.parentID ? session.get(link.parentID) : undefined) {
      for (const directory of directories()) directory.list.addSession(link)
    }
  }

  const dispatchUpdate = (info: Session) =>
    dispatch(info.directory, { id: info.id, type: "session.updated", properties: { sessionID: info.id, info } })

  return {
    dispatch,
    dispatchUpdate,
    refreshActivity,
    findActivity: () => inBackground(findActivity()),
    isActivityKnown
  }
}

const inBackground = (work: Promise<unknown>) =>
  void work.catch((failure: unknown) => console.warn("Failed to bring the page up to date", failure))

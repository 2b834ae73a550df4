/*
 * Keeps one kind of list per session in the store, fetched on first use and replaced whole
 * afterwards. A load records matching events while its request runs, and its answer is stored only
 * if none arrived and the request is still the current one. Expiring keeps the lists readable but
 * makes the next load fetch them again, while evicting removes them.
 */
import { unwrap } from "solid-js/store"
import { snapshot } from "#renderer/kit/state.ts"
import { setList } from "#renderer/sync/read/sorted.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"
import type { SessionData } from "#renderer/sync/session/data.ts"
import type { SessionServices } from "#renderer/sync/session/services.ts"

interface ListSource<Item> {
  listsIn: (data: SessionData) => Record<string, Item[]>
  read: (sessionID: string) => Promise<readonly Item[]>
  /** Contains the whole list. */
  event: ServerEvent["type"]
}

/** Lists of sessions that are loaded once, and then updated by events. */
export function createEventLists<Item>(
  { data, update, journal }: SessionServices,
  { listsIn, read, event: type }: ListSource<Item>
) {
  const unwrapped = unwrap(listsIn(data))
  const requests = new Map<string, Promise<void>>()
  const stale = new Set<string>()

  function set(sessionID: string, items: readonly Item[]) {
    stale.delete(sessionID)
    update((draft) => setList(listsIn(draft), sessionID, snapshot([...items])))
  }

  function load(sessionID: string, options?: { force?: boolean }) {
    if (unwrapped[sessionID] && !stale.has(sessionID) && !options?.force) return Promise.resolve()
    // Even a forced load joins a request that is already running.
    const pending = requests.get(sessionID)
    if (pending) return pending

    // After expire or evict, the map has no entry or that of a newer request. The old answer is
    // then dropped, and its cleanup leaves the newer entry alone.
    const isCurrent = () => requests.get(sessionID) === request
    const request: Promise<void> = journal
      .recordDuring(
        (event) => event.type === type && "sessionID" in event.properties && event.properties.sessionID === sessionID,
        async (events) => {
          const items = await read(sessionID)
          // An event contains the whole list, and was already stored.
          if (isCurrent() && events.length === 0) set(sessionID, items)
        }
      )
      .finally(() => isCurrent() && requests.delete(sessionID))
    requests.set(sessionID, request)
    return request
  }

  function expire() {
    for (const sessionID of Object.keys(unwrapped)) stale.add(sessionID)
    // Answers to requests from before this call may be outdated, so they are no longer stored.
    requests.clear()
  }

  function evict(sessionID: string) {
    requests.delete(sessionID)
    stale.delete(sessionID)
    update((draft) => delete listsIn(draft)[sessionID])
  }

  return { set, load, expire, evict }
}

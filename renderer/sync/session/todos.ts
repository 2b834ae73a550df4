/*
 * Keeps one task list per session in the shared state, read from the server on demand and replaced
 * as a whole. The map of requests decides whether an answer still counts, so removing an entry
 * there is enough to have a late answer ignored. Expiring marks the stored lists as stale but
 * leaves them readable until the next load.
 */
import { unwrap } from "solid-js/store"
import type { Todo } from "#common/session.ts"
import { snapshot } from "#renderer/kit/state.ts"
import { setList } from "#renderer/sync/read/sorted.ts"
import type { SessionServices } from "#renderer/sync/session/services.ts"

/** The task lists of the agent. They are loaded once, and then updated by events. */
export function createTodos({ data, update, journal, reader }: SessionServices) {
  const unwrapped = unwrap(data.todo)
  const requests = new Map<string, Promise<void>>()
  const stale = new Set<string>()

  function set(sessionID: string, todos: readonly Todo[]) {
    stale.delete(sessionID)
    update((draft) => setList(draft.todo, sessionID, snapshot([...todos])))
  }

  function load(sessionID: string, options?: { force?: boolean }) {
    if (unwrapped[sessionID] && !stale.has(sessionID) && !options?.force) return Promise.resolve()
    // A forced load also joins a request that is already running.
    const pending = requests.get(sessionID)
    if (pending) return pending

    // False once the session was evicted or expired, so a late answer can't restore a removed
    // list. The cleanup checks it too, or it would delete a newer request.
    const isCurrent = () => requests.get(sessionID) === request
    const request: Promise<void> = journal
      .recordDuring(
        (event) => event.type === "todo.updated" && event.properties.sessionID === sessionID,
        async (events) => {
          const todos = await reader.todos(sessionID)
          // An event contains the whole list, and was already stored.
          if (isCurrent() && events.length === 0) set(sessionID, todos)
        }
      )
      .finally(() => isCurrent() && requests.delete(sessionID))
    requests.set(sessionID, request)
    return request
  }

  function expire() {
    for (const sessionID of Object.keys(unwrapped)) stale.add(sessionID)
    requests.clear()
  }

  function evict(sessionID: string) {
    requests.delete(sessionID)
    stale.delete(sessionID)
    update((draft) => delete draft.todo[sessionID])
  }

  return { set, load, expire, evict }
}

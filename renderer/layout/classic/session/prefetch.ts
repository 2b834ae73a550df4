// Loads the messages of sessions that the user is likely to open next.

import { untrack } from "solid-js"
import { pathKey } from "#common/path-key.ts"
import { createPriorityTaskQueue } from "#renderer/dialogs/directory/queue.ts"
import type { ListedSession } from "#renderer/sync/mirror/home.ts"
import type { ServerBundle } from "#renderer/sync/server/bundle.ts"

/** A browser opens six connections to a server for all windows together. */
const AT_ONCE = 2
const MESSAGES = 20
/** Of those that wait, the ones asked for longest ago are no longer what the user is heading for. */
const WAITING_LIMIT = 6
/** How many sessions of a directory are loaded on a mere guess. */
const GUESS_LIMIT = 10
const WARM_SPAN = 2

export function createPrefetch(bundle: () => ServerBundle) {
  const queue = createPriorityTaskQueue<void>(AT_ONCE)
  const guessed = new Map<string, Set<string>>()
  let waiting: string[] = []

  function prefetchSession({ id, directory }: ListedSession, priority: "low" | "high" = "low") {
    const { sync } = bundle()
    if (!untrack(() => sync.session.shouldPrefetch(id, MESSAGES))) return
    if (priority === "low" && !mayGuess(id, directory)) return
    waiting = [id, ...waiting.filter((other) => other !== id)].slice(0, WAITING_LIMIT)

    async function load() {
      if (!waiting.includes(id)) return
      waiting = waiting.filter((other) => other !== id)
      await sync.session.prefetch(id, MESSAGES)
    }
    queue
      .schedule(id, priority === "high" ? "user" : "background", load)
      .catch((error: unknown) => console.warn(`Could not load the session ${id} beforehand`, error))
  }

  function mayGuess(id: string, directory: string) {
    const known = guessed.get(pathKey(directory)) ?? new Set()
    guessed.set(pathKey(directory), known)
    return known.has(id) || (known.size < GUESS_LIMIT && Boolean(known.add(id)))
  }

  /** Loads what lies around a place in a list, the nearest first. */
  function warm(sessions: readonly ListedSession[], index: number) {
    for (let distance = 1; distance <= WARM_SPAN; distance++) {
      for (const neighbour of [sessions[index + distance], sessions[index - distance]])
        if (neighbour) prefetchSession(neighbour, distance === 1 ? "high" : "low")
    }
  }

  return { prefetchSession, warm }
}

// Lists the panel's sessions in display order, and navigates between them.

import { createMemo, createSignal, onCleanup, untrack } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { createPriorityTaskQueue } from "#renderer/dialogs/directory/queue.ts"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import type { ClassicRoute } from "#renderer/layout/classic/navigation/classic-route.ts"
import { useConversationNavigation } from "#renderer/layout/classic/navigation/conversation-navigation.ts"
import { sortedRootSessions } from "#renderer/layout/classic/sidebar/session/order.ts"
import type { WorkspaceList } from "#renderer/layout/classic/workspace/workspace-list.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { useNotification } from "#renderer/state/notification/notification.ts"
import type { ListedSession } from "#renderer/sync/mirror/home.ts"
import type { LocalProject, ServerBundle } from "#renderer/sync/server/bundle.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

const REORDER_MS = 60_000

export function createSessionNavigation(route: ClassicRoute, workspaces: WorkspaceList) {
  const bundle = useServerBundle({})
  const conversations = useConversationNavigation()
  const notification = useNotification()
  const { prefetchSession, prefetchNeighbours } = createPrefetch(bundle)
  // The order of the sessions depends on the current time, which isn't reactive. Keeping it in a
  // signal makes the lists sort again every minute.
  const [sortNow, setSortNow] = createSignal(Date.now())
  const timer = setInterval(() => setSortNow(Date.now()), REORDER_MS)
  onCleanup(() => clearInterval(timer))

  const sessionsOf = (directory: string) =>
    sortedRootSessions(bundle().sync.child(directory, { bootstrap: false })[0].session, sortNow())

  // With workspaces enabled, collapsed ones are left out, so stepping through sessions passes over
  // rows that the panel doesn't show.
  const directoriesOf = (project: LocalProject) =>
    workspaces.enabled(project) ? workspaces.workspaceIds(project).filter(workspaces.isExpanded) : [project.worktree]

  const navList = createMemo(() => {
    const project = route.project()
    const root = route.root()
    // A directory without a listed project still contributes the sessions of its root. Without a
    // root, the list is empty.
    return (project ? directoriesOf(project) : root ? [root] : []).flatMap(sessionsOf)
  })
  const openIndex = () => navList().findIndex(({ id }) => id === route.sessionID())

  function open(session: Session | undefined) {
    if (!session) return
    prefetchSession(session, "high")
    // `indexOf` compares by identity, so `open` expects an entry of `navList` itself and not a
    // copy.
    prefetchNeighbours(navList(), navList().indexOf(session))
    conversations.open(session)
  }

  function navigateSessionByUnseen(offset: number) {
    const list = navList()
    // Only the sign of the offset counts. The steps run through the whole list and end at the open
    // session itself.
    const steps = list.map((_, index) => Math.sign(offset) * (index + 1))
    const from = openIndex()
    // Without an open session, the search starts at the first or the last one, depending on its direction.
    const start = from < 0 && offset < 0 ? 0 : from
    // Adding twice the length keeps the dividend from going negative, as `%` would keep its sign.
    // In a list of 4 with index 1 open, going backwards visits 0, 3, 2 and 1. With nothing open,
    // going forwards starts at -1 + 1 = 0, and going backwards at 0 - 1, which wraps to 3. An
    // empty list has no candidates, and `open` ignores undefined.
    const candidates = steps.map((step) => list[(start + step + 2 * list.length) % list.length]!)
    open(candidates.find(({ id }) => notification.session.unseenCount(id) > 0))
  }

  return {
    sortNow,
    sessionsOf,
    navList,
    prefetchSession,
    navigateSessionByOffset: (offset: number) => open(adjacentItem(navList(), openIndex(), offset)),
    navigateSessionByUnseen
  }
}

/** A browser opens only six connections to a server for all windows together. */
const CONCURRENT_PREFETCHES = 2
const PREFETCHED_MESSAGES = 20
/** Older requests are dropped from the queue, as the user has moved on. */
const MAX_WAITING = 6
/** The number of sessions per directory that are prefetched on a guess. */
const MAX_GUESSES = 10
const PREFETCH_DISTANCE = 2

/** Prefetches the messages of sessions that the user is likely to open next. */
function createPrefetch(bundle: () => ServerBundle) {
  const queue = createPriorityTaskQueue<void>(CONCURRENT_PREFETCHES)
  const guessed = new Map<string, Set<string>>()
  // The IDs that may still load, newest first. A task dropped from here stays in the queue, but
  // does nothing when its turn comes.
  let waiting: string[] = []

  function prefetchSession({ id, directory }: ListedSession, priority: "low" | "high" = "low") {
    const { sync } = bundle()
    // Untracked, so that an effect that prefetches doesn't run again when the session's state
    // changes. The check comes before `mayGuess`, so a session that needs no prefetch doesn't use
    // up a guess.
    if (!untrack(() => sync.session.shouldPrefetch(id, PREFETCHED_MESSAGES))) return
    if (priority === "low" && !mayGuess(id, directory)) return
    // A repeated ID moves to the front instead of appearing twice. Opening a session adds at most
    // five IDs, itself and two on either side, so with room for six it isn't pushed out by its own
    // neighbors.
    waiting = [id, ...waiting.filter((other) => other !== id)].slice(0, MAX_WAITING)

    async function load() {
      // The ID is gone if newer requests pushed it out, or if an earlier task for the same session
      // has already taken it.
      if (!waiting.includes(id)) return
      waiting = waiting.filter((other) => other !== id)
      await sync.session.prefetch(id, PREFETCHED_MESSAGES)
    }
    queue
      .schedule(id, priority === "high" ? "user" : "background", load)
      .catch(logFailure(`load the session ${id} beforehand`))
  }

  // Also records the guess. An ID that was let through before passes again without counting twice,
  // but after ten different ones, new IDs of that directory are refused. Requests of high priority
  // don't come through here.
  function mayGuess(id: string, directory: string) {
    const known = guessed.get(pathKey(directory)) ?? new Set()
    guessed.set(pathKey(directory), known)
    return known.has(id) || (known.size < MAX_GUESSES && Boolean(known.add(id)))
  }

  /** Prefetches the neighbors of a list entry, the nearest first. */
  function prefetchNeighbours(sessions: readonly ListedSession[], index: number) {
    for (let distance = 1; distance <= PREFETCH_DISTANCE; distance++) {
      // For index 5, this requests 6 and 4 with high priority, then 7 and 3 with low priority.
      // Positions beyond the ends give undefined and are skipped.
      for (const neighbour of [sessions[index + distance], sessions[index - distance]])
        if (neighbour) prefetchSession(neighbour, distance === 1 ? "high" : "low")
    }
  }

  return { prefetchSession, prefetchNeighbours }
}

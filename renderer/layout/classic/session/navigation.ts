// The sessions of the panel in the order in which it shows them, and the ways from one to another.

import { createMemo, createSignal, onCleanup } from "solid-js"
import type { Session } from "#common/session.ts"
import { stepFrom } from "#renderer/layout/classic/cycle.ts"
import type { Place } from "#renderer/layout/classic/place.ts"
import { createPrefetch } from "#renderer/layout/classic/session/prefetch.ts"
import { sortedRootSessions } from "#renderer/layout/classic/sidebar/session/order.ts"
import { useVisit } from "#renderer/layout/classic/visit.ts"
import type { WorkspaceList } from "#renderer/layout/classic/workspace/workspace-list.ts"
import { useNotification } from "#renderer/state/notification/notification.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

/**
 * One minute between updates of the time that the session order is computed from.
 */
const REORDER_MS = 60_000

export function createSessionNavigation(place: Place, workspaces: WorkspaceList) {
  const [bundle, visit, notification] = [useServerBundle({}), useVisit(), useNotification()]
  const { prefetchSession, warm } = createPrefetch(bundle)
  const [sortNow, setSortNow] = createSignal(Date.now())
  const timer = setInterval(() => setSortNow(Date.now()), REORDER_MS)
  onCleanup(() => clearInterval(timer))

  // Reads sortNow, so each tick of the timer also refreshes the order in navList.
  const sessionsOf = (directory: string) =>
    sortedRootSessions(bundle().sync.child(directory, { bootstrap: false })[0].session, sortNow())

  // Sessions in collapsed workspaces are left out, so stepping never lands on one that the panel
  // hides.
  const directoriesOf = (project: LocalProject) =>
    workspaces.enabled(project) ? workspaces.workspaceIds(project).filter(workspaces.isExpanded) : [project.worktree]

  // Without a project entry the bare root still supplies its sessions. With neither, the list is
  // empty.
  const navList = createMemo(() => {
    const [project, root] = [place.project(), place.root()]
    return (project ? directoriesOf(project) : root ? [root] : []).flatMap(sessionsOf)
  })
  const openIndex = () => navList().findIndex(({ id }) => id === place.sessionID())

  // The chosen session is queued before its neighbours. Those number at most four, so together
  // they stay within the prefetch's waiting limit of six and the chosen one isn't pushed out. The
  // session must be an entry of navList itself, since indexOf compares by identity.
  function open(session: Session | undefined) {
    if (!session) return
    prefetchSession(session, "high")
    warm(navList(), navList().indexOf(session))
    visit.session(session)
  }

  function navigateSessionByUnseen(offset: number) {
    const list = navList()
    // Only the sign of the offset counts. With four sessions, index 1 open and offset -1, the
    // steps -1 to -4 visit 0, 3, 2 and 1, so the open session is tried last.
    const steps = list.map((_, index) => Math.sign(offset) * (index + 1))
    const from = openIndex()
    // Without an open session the search begins at the end that lies in its direction.
    const start = from < 0 && offset < 0 ? 0 : from
    // Adding twice the length keeps the sum from being negative, as % would keep the minus sign.
    const ahead = steps.map((step) => list[(start + step + 2 * list.length) % list.length]!)
    open(ahead.find(({ id }) => notification.session.unseenCount(id) > 0))
  }

  return {
    sortNow,
    sessionsOf,
    navList,
    prefetchSession,
    navigateSessionByOffset: (offset: number) => open(stepFrom(navList(), openIndex(), offset)),
    navigateSessionByUnseen
  }
}

// Runs when a session is opened: stores it as the last one of its project, and scrolls its row into view.

import { type Accessor, createEffect, createMemo, on, onCleanup } from "solid-js"
import type { Session } from "#common/records/session.ts"
import type { State } from "#renderer/kit/state.ts"
import type { ClassicRoute } from "#renderer/layout/classic/navigation/classic-route.ts"
import type { ClassicRecord } from "#renderer/layout/classic/record.ts"
import type { WorkspaceList } from "#renderer/layout/classic/workspace/workspace-list.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

export function followOpenSession(
  [, update]: State<ClassicRecord>,
  route: ClassicRoute,
  workspaces: WorkspaceList,
  navList: Accessor<readonly Session[]>
) {
  const bundle = useServerBundle({})
  /** Undefined for a sub-agent's session, which takes no prompts, and until the session is loaded. */
  const openRoot = createMemo(() => {
    const session = bundle().sync.session.peek(route.sessionID() ?? "")
    return session && !session.parentID ? session.id : undefined
  })
  let scroller: HTMLElement | undefined
  let scrolledID: string | undefined

  createEffect(() => {
    const project = route.project()
    const { projects } = bundle()
    if (project && projects.last() !== project.worktree) projects.touch(project.worktree)
  })

  createEffect(
    on([openRoot, route.root], ([id, root]) => {
      const directory = route.directory()
      if (!id || !root || !directory) return
      update((draft) => (draft.lastProjectSession[root] = { directory, id, at: Date.now() }))
      if (!workspaces.isExpanded(directory)) workspaces.setExpanded(directory, true)
    })
  )

  const hasRow = createMemo(() => navList().some(({ id }) => id === openRoot()))
  createEffect(() => {
    const id = hasRow() && openRoot()
    if (!id) return
    const frame = requestAnimationFrame(() => scrollToSession(id))
    onCleanup(() => cancelAnimationFrame(frame))
  })

  /** Scrolls only once per session, so that the list then stays where the user scrolls it. */
  function scrollToSession(id: string) {
    if (!scroller?.isConnected || scrolledID === id) return
    const row = scroller.querySelector(`[data-session-id="${CSS.escape(id)}"]`)
    if (!row) return
    scrolledID = id
    row.scrollIntoView({ block: "nearest" })
  }

  return {
    setScrollContainerRef(element: HTMLElement, mobile: boolean) {
      if (!mobile) scroller = element
    }
  }
}

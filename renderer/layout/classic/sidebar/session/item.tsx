/*
 * Renders a session's row with its live status, an archive button and, on request, the child
 * session that leads to the open one. Status and child come from two hooks that derive them from
 * the synced server data, so the item keeps no state of its own. Pointer and focus events on the
 * row come back here to prefetch the session and its neighbors, each from a different list.
 */
import { useParams } from "@solidjs/router"
import { createMemo, Show } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import type { SessionListContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { SessionRow } from "#renderer/layout/classic/sidebar/session/classic-session-row.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useNotification } from "#renderer/state/notification/notification.ts"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { awaitsUser } from "#renderer/state/permission/waiting.ts"
import { childSessionOnPath } from "#renderer/state/project/lineage.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useServerProtocol } from "#renderer/sync/server/server-choice.ts"
import { taskAgent } from "#renderer/timeline/tool/card/subagent.ts"

interface SessionItemProps extends SessionListContext {
  session: Session
  /** The list that contains the session. */
  list: readonly Session[]
  slug: string
  dense?: boolean
  /** Also shows the child session that leads to the open one. */
  showChild?: boolean
}

/**
 * The child is rendered by this same component, but dense, and so without an archive button. It
 * inherits the parent's other props, including `list`; if the child isn't in that list, focusing
 * it prefetches no neighbors.
 */
export function SessionItem(props: SessionItemProps) {
  const { sidebar } = useLayout()
  const protocol = useServerProtocol()
  const { t } = useLanguage()
  const status = useSessionStatus(() => props.session)
  const child = useChildOnPath(() => props.session)

  /** Prefetches the session and its neighbors, which one key press can open. */
  function prefetchWithNeighbours(list: readonly Session[]) {
    props.prefetchSession(props.session, "high")
    // This is -1 if the session isn't in the list. Without the check below, `list[index + 1]`
    // would then be the first session, which is no neighbor. At either end of the list one
    // neighbor is undefined and is skipped.
    const index = list.findIndex(({ id }) => id === props.session.id)
    for (const neighbour of [list[index + 1], list[index - 1]]) {
      if (index >= 0 && neighbour) props.prefetchSession(neighbour)
    }
  }

  return (
    <div data-component="classic-session" data-session-id={props.session.id}>
      <SessionRow
        session={props.session}
        slug={props.slug}
        dense={props.dense}
        warmPress={() => prefetchWithNeighbours(props.navList())}
        warmFocus={() => prefetchWithNeighbours(props.list)}
        sidebarOpened={sidebar.opened}
        clearHoverProjectSoon={props.clearHoverProjectSoon}
        {...status}
      />
      <Show when={!props.dense && protocol() === "v1"}>
        <IconButton
          variant="ghost-muted"
          size="small"
          icon="archive"
          aria-label={t("common.archive")}
          title={t("common.archive")}
          // After an archive, the next row moves up, so the second click of a double click would archive that one too.
          onClick={(event) => event.detail < 2 && void props.archiveSession(props.session)}
        />
      </Show>
      <Show when={props.showChild && child()} keyed>
        {(child) => <SessionItem {...props} session={child} dense />}
      </Show>
    </div>
  )
}

/**
 * Returns accessors, not values, under the names of `SessionRow`'s props, as the result is spread
 * into that row. Renaming one here breaks the row.
 */
function useSessionStatus(session: () => Session) {
  const sync = useServerSync()
  const permission = usePermission()
  const notification = useNotification()
  // A memo, as both the row and `isWorking` read it.
  const hasPermissions = createMemo(() => awaitsUser(sync(), permission, session()))
  // The color belongs to the agent of the session's last message. If no messages are held for the
  // session, the agent is passed on as undefined.
  const tint = createMemo(() => {
    const [directory] = sync().child(session().directory, { bootstrap: false })
    return taskAgent(sync().session.data.message[session().id]?.at(-1)?.agent, directory.agent).color
  })
  return {
    // A session that waits for the user counts as busy on the server, but isn't working.
    isWorking: () => !hasPermissions() && sync().session.data.session_working(session().id),
    hasPermissions,
    hasError: () => notification.session.unseenHasError(session().id),
    unseenCount: () => notification.session.unseenCount(session().id),
    tint
  }
}

function useChildOnPath(session: () => Session) {
  const sync = useServerSync()
  const params = useParams<{ id?: string }>()
  return createMemo(() => {
    // Without a session in the address, or with an open session that has no known parent, there is
    // no path to follow and the search is skipped.
    if (!params.id || !sync().session.peek(params.id)?.parentID) return undefined
    const [directory] = sync().child(session().directory, { bootstrap: false })
    return childSessionOnPath(directory.session, session().id, params.id)
  })
}

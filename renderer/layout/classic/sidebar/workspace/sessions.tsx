/*
 * Loads a directory's sessions and draws them as a navigation list. `useDirectorySessions` reads
 * the directory's store on the current server, sorts its sessions and offers paging; its result is
 * spread into `WorkspaceSessionList`. The list puts the new-session entry first, then written
 * drafts, the loading status, the sessions and a button for more. `LocalWorkspace` combines the
 * two for a project's root.
 */
import { useIsFetching } from "@tanstack/solid-query"
import { createMemo, For, Show } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import type {
  LocalWorkspaceContext,
  SessionListContext
} from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { DraftRow, NewSessionItem } from "#renderer/layout/classic/sidebar/session/classic-session-row.tsx"
import { SessionItem } from "#renderer/layout/classic/sidebar/session/item.tsx"
import { sortedRootSessions } from "#renderer/layout/classic/sidebar/session/order.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

interface WorkspaceSessionListProps {
  slug: () => string
  mobile?: boolean | undefined
  showNew: () => boolean
  loading: () => boolean
  sessions: () => readonly Session[]
  hasMore: () => boolean
  loadMore: () => Promise<unknown>
  ctx: SessionListContext
}

export function WorkspaceSessionList(props: WorkspaceSessionListProps) {
  const { t } = useLanguage()
  const tabs = useTabs()
  const server = useServer()
  // Drafts are looked up by server and directory, so the directory is decoded back from the slug.
  // A slug that can't be decoded gives an empty directory.
  const writtenDrafts = () =>
    tabs.writtenDraftsIn({ server: server.key(), directory: decodeSegment(props.slug()) ?? "" })
  return (
    <nav data-component="workspace-sessions" aria-label={t("quorvel.sessions.list")}>
      <Show when={props.showNew()}>
        <NewSessionItem
          slug={props.slug()}
          mobile={props.mobile}
          sidebarExpanded={props.ctx.sidebarExpanded}
          clearHoverProjectSoon={props.ctx.clearHoverProjectSoon}
        />
      </Show>
      <For each={writtenDrafts()}>
        {(draft) => (
          <DraftRow
            draft={draft}
            sidebarOpened={props.ctx.sidebarExpanded}
            clearHoverProjectSoon={props.ctx.clearHoverProjectSoon}
          />
        )}
      </For>
      <Show when={props.loading()}>
        <DelayedLoadingStatus>{t("quorvel.sessions.loading")}</DelayedLoadingStatus>
      </Show>
      <For each={props.sessions()}>
        {(session) => (
          <SessionItem session={session} list={props.sessions()} slug={props.slug()} showChild {...props.ctx} />
        )}
      </For>
      <Show when={props.hasMore()}>
        <Button
          variant="ghost"
          size="large"
          onClick={(event) => {
            // Takes the focus off the button, which would otherwise keep it after the click.
            event.currentTarget.blur()
            void props.loadMore()
          }}
        >
          {t("common.loadMore")}
        </Button>
      </Show>
    </nav>
  )
}

const MORE_SESSIONS = 5

/** Loads a directory, and returns its sessions for the sidebar. */
export function useDirectorySessions(directory: () => string, sortNow: () => number) {
  // The bundle is read through functions below, so that after a change of server the store, the
  // sessions and the query all come from the new one.
  const bundle = useServerBundle({})
  const sync = () => bundle().sync
  // Called without `bootstrap: false`, unlike the reads that only want a name or branch, so using
  // this hook is what loads the directory.
  const child = createMemo(() => sync().child(directory()))
  const store = () => child()[0]
  const sessions = createMemo(() => sortedRootSessions(store().session, sortNow()))
  const fetches = useIsFetching(
    () => ({ queryKey: sync().queryOptions.sessions(directory()).queryKey }),
    () => bundle().queryClient
  )

  return {
    sessions,
    // Fetching counts as loading only while there is nothing to show; a refresh of a filled list
    // stays unnoticed.
    loading: () => fetches() > 0 && sessions().length === 0,
    // Compares the total in the store with the rows listed: with a total of 12 and 5 rows there is
    // more, with 12 rows there is not.
    hasMore: () => store().sessionTotal > sessions().length,
    loadMore() {
      const [{ limit }, update] = child()
      // Recent sessions are listed beyond the limit, so each step must count from those already shown.
      const shown = Math.max(limit, sessions().length)
      // With a limit of 5 and 12 rows shown, the new limit is 17; counting from the limit would
      // give 10, fewer than are already visible. It is stored before the call below, which is
      // given only the directory.
      update((draft) => (draft.limit = shown + MORE_SESSIONS))
      return sync().project.loadSessions(directory())
    }
  }
}

interface LocalWorkspaceProps {
  project: LocalProject
  /** The current time, by which the sessions are sorted. */
  sortNow: () => number
  mobile?: boolean
  ctx: LocalWorkspaceContext
}

/** Shows the sessions of a project without workspaces. */
export function LocalWorkspace(props: LocalWorkspaceProps) {
  const list = useDirectorySessions(
    () => props.project.worktree,
    () => props.sortNow()
  )
  return (
    <div
      ref={(element) => props.ctx.setScrollContainerRef(element, Boolean(props.mobile))}
      data-component="local-workspace"
      data-scrollable=""
    >
      <WorkspaceSessionList
        slug={() => base64Encode(props.project.worktree)}
        mobile={props.mobile}
        showNew={() => false}
        ctx={props.ctx}
        {...list}
      />
    </div>
  )
}

import { For, Show } from "solid-js"
import type { Session } from "#common/session.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import type { SessionListContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { NewSessionItem } from "#renderer/layout/classic/sidebar/session/classic-session-row.tsx"
import { SessionItem } from "#renderer/layout/classic/sidebar/session/item.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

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

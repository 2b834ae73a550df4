/*
 * Shows the first few sessions of a project beside its tile, as one list or, when workspaces are
 * enabled, as a section for each directory. The panel keeps no state: it reads sessions and labels
 * through the accessors in its props, and passes the shared settings in `ctx.sessionProps` on to
 * each row. Its button leads from the preview to the sidebar through the callbacks of `ctx`.
 */
import { For, Show } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { SessionListContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { SessionItem } from "#renderer/layout/classic/sidebar/session/item.tsx"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { displayName } from "#renderer/state/project/avatar.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import "./preview.css"

/**
 * The limit holds for each list, not for the project: with workspaces enabled, three directories
 * show up to six rows.
 */
const SHOWN_SESSIONS = 2

export interface ProjectPreviewContext {
  sessionProps: SessionListContext
  openSidebar: () => void
  /** Called for the preview beside that project's tile. */
  onHoverOpenChanged: (directory: string, open: boolean) => void
  navigateToProject: (directory: string) => unknown
}

export interface ProjectPreviewProps {
  project: LocalProject
  /** Whether it is the current project. */
  selected: () => boolean
  workspaceEnabled: () => boolean
  projectSessions: () => readonly Session[]
  /** The project's directories in the sidebar's order. */
  workspaces: () => readonly string[]
  workspaceSessions: (directory: string) => readonly Session[]
  label: (directory: string) => string
  mobile?: boolean
  ctx: ProjectPreviewContext
}

/** Shows a project's latest sessions beside its tile. */
export function ProjectPreviewPanel(props: ProjectPreviewProps) {
  const { t } = useLanguage()

  // Opens the sidebar, reports the preview as closed, and navigates only if the project isn't the
  // current one, so that the open page stays otherwise. The result of the navigation is not
  // awaited.
  function showAll() {
    const root = props.project.worktree
    props.ctx.openSidebar()
    props.ctx.onHoverOpenChanged(root, false)
    if (!props.selected()) void props.ctx.navigateToProject(root)
  }

  // Cuts the rows to the limit but gives each row the whole list, because a focused row looks up
  // its neighbors there. With five sessions, focusing the second row also prefetches the third,
  // which has no row here.
  const Latest = (list: { directory: string; sessions: readonly Session[] }) => (
    <For each={list.sessions.slice(0, SHOWN_SESSIONS)}>
      {(session) => (
        <SessionItem
          session={session}
          list={list.sessions}
          slug={base64Encode(list.directory)}
          dense
          {...props.ctx.sessionProps}
        />
      )}
    </For>
  )

  return (
    <div data-component="project-preview">
      <strong>{displayName(props.project)}</strong>
      <h3>{t("sidebar.project.recentSessions")}</h3>
      <Show
        when={props.workspaceEnabled()}
        fallback={
          <Show when={props.projectSessions().length > 0} fallback={<p>{t("quorvel.sessions.projectEmpty")}</p>}>
            <Latest directory={props.project.worktree} sessions={props.projectSessions()} />
          </Show>
        }
      >
        <For each={props.workspaces()}>
          {(directory) => (
            <section>
              <h4>
                <Icon name="branch" size="small" />
                <span>{props.label(directory)}</span>
              </h4>
              <Latest directory={directory} sessions={props.workspaceSessions(directory)} />
            </section>
          )}
        </For>
      </Show>
      <Button variant="ghost" size="compact" onClick={showAll}>
        {t("sidebar.project.viewAllSessions")}
      </Button>
    </div>
  )
}

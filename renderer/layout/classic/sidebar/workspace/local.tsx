/*
 * Shows one scrollable list of sessions for the project's root directory, without workspace
 * headers. The directory's data comes from `useDirectorySessions` and is passed straight to
 * `WorkspaceSessionList`, with the root encoded as its slug. The scroll element is reported to the
 * context together with whether this is the mobile sidebar, and an unset `mobile` counts as false.
 */
import type { LocalWorkspaceContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { useDirectorySessions } from "#renderer/layout/classic/sidebar/workspace/directory-sessions.ts"
import { WorkspaceSessionList } from "#renderer/layout/classic/sidebar/workspace/sessions.tsx"
import { base64Encode } from "#renderer/platform/base64.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"

interface LocalWorkspaceProps {
  project: LocalProject
  /** The time for which the sessions are put in order. */
  sortNow: () => number
  mobile?: boolean
  ctx: LocalWorkspaceContext
}

/** The sessions of a project whose workspaces are switched off. */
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

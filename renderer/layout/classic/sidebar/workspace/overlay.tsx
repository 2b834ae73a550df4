/*
 * Draws the label that follows a dragged workspace, and nothing while either the project or the
 * dragged directory is undefined. The label joins the kind of workspace with its name, such as
 * "Local : main" for a root labelled "main".
 */
import { Show } from "solid-js"
import type { WorkspaceSidebarContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"

interface WorkspaceDragOverlayProps {
  sidebarProject: () => LocalProject | undefined
  /** The dragged directory. */
  activeWorkspace: () => string | undefined
  workspaceLabel: WorkspaceSidebarContext["workspaceLabel"]
}

/** The name under the pointer while a workspace is dragged. */
export function WorkspaceDragOverlay(props: WorkspaceDragOverlayProps) {
  const [sync, { t }] = [useServerSync(), useLanguage()]

  function label({ worktree, id }: LocalProject, directory: string) {
    // Dragging should not load a directory, so its store is only read for the branch, which may
    // still be undefined when it reaches `workspaceLabel`.
    const [store] = sync().child(directory, { bootstrap: false })
    const type = t(directory === worktree ? "workspace.type.local" : "workspace.type.sandbox")
    return `${type} : ${props.workspaceLabel(directory, store.vcs.branch, id)}`
  }

  return (
    <Show when={props.sidebarProject()}>
      {(project) => (
        <Show when={props.activeWorkspace()}>
          {(directory) => <div data-component="workspace-overlay">{label(project(), directory())}</div>}
        </Show>
      )}
    </Show>
  )
}

// Lists a project's workspaces (its root and its other checkouts), with the user's order and names.

import { pathKey, samePath } from "#renderer/kit/path-key.ts"
import { getFilename } from "#renderer/kit/path.ts"
import type { State } from "#renderer/kit/state.ts"
import type { ClassicRoute } from "#renderer/layout/classic/navigation/classic-route.ts"
import type { ClassicRecord } from "#renderer/layout/classic/record.ts"
import type { RowDrag } from "#renderer/layout/classic/sidebar/row-dragging.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { effectiveWorkspaceOrder } from "#renderer/state/project/workspace.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Derived from the factory below, so the members that it returns are the type's only definition.
 */
export type WorkspaceList = ReturnType<typeof createWorkspaceList>

export function createWorkspaceList([record, update]: State<ClassicRecord>, route: ClassicRoute) {
  const { sidebar } = useLayout()
  const sdk = useServerSDK()

  /** Returns the root first. The open directory is included even if it isn't, or not yet, a checkout of the project. */
  function workspaceIds(project: LocalProject | undefined) {
    // Without a project the list is empty, which also makes a drag find no position and change
    // nothing.
    if (!project) return []
    const root = project.worktree
    const order = effectiveWorkspaceOrder(root, project.sandboxes ?? [], record.workspaceOrder[root])
    const open = route.directory()
    if (!open || route.root() !== root || order.some((directory) => samePath(directory, open))) return order
    // A pending checkout goes right behind the root and any other folder goes last: with [root, a]
    // and open b, this gives [root, b, a] or [root, a, b].
    return order.toSpliced(sdk().worktrees.status(open) === "pending" ? 1 : order.length, 0, open)
  }

  // Runs while a row is dragged over another and stores the new order. Both ids must be exact
  // entries of `workspaceIds`; an unknown one, or a row over itself, changes nothing.
  function handleWorkspaceDragOver(project: LocalProject | undefined, { draggable, droppable }: RowDrag) {
    const order = workspaceIds(project)
    const from = order.indexOf(draggable)
    const to = order.indexOf(droppable ?? "")
    if (!project || from < 0 || to < 0 || from === to) return
    const root = project.worktree
    // `to` is the target's index before the removal, so the dragged row takes the target's place
    // from either side. In [root, a, b, c], a over c gives [root, b, c, a], and c over a gives
    // [root, c, a, b].
    const moved = order.toSpliced(from, 1).toSpliced(to, 0, draggable)
    // The root is left out of the stored order, which therefore holds only the other directories.
    update((draft) => (draft.workspaceOrder[root] = moved.filter((directory) => !samePath(directory, root))))
  }

  function setWorkspaceName(directory: string, name: string, projectID?: string, branch?: string) {
    update((draft) => {
      draft.workspaceName[pathKey(directory)] = name
      // The name is also kept by project and branch, so that `workspaceLabel` can find it for a
      // directory that has no name of its own.
      if (projectID && branch) (draft.workspaceBranchName[projectID] ??= {})[branch] = name
    })
  }

  // Prefers the directory's own name, then the one stored for its branch, and then a name derived
  // from the folder or branch.
  function workspaceLabel(directory: string, branch?: string, projectID?: string) {
    const byBranch = projectID && branch ? record.workspaceBranchName[projectID]?.[branch] : undefined
    const folder = getFilename(directory)
    // The server adds a prefix to the branches that it creates.
    const isOwnBranch = !branch || branch.endsWith(`/${folder}`)
    // For the folder "fox", the branch "x/fox" is shown as "fox", but "main" is shown as "main".
    return record.workspaceName[pathKey(directory)] ?? byBranch ?? (isOwnBranch ? folder : branch)
  }

  return {
    workspaceIds,
    handleWorkspaceDragOver,
    setWorkspaceName,
    workspaceLabel,
    /** Whether the project's sessions are listed by workspace. */
    enabled: (project: LocalProject) => project.vcs === "git" && sidebar.workspaces(project.worktree)(),
    // Until the user has chosen, only the project's root is expanded. A stored false is kept,
    // since `??` replaces only a missing value.
    isExpanded: (directory: string) =>
      record.workspaceExpanded[pathKey(directory)] ?? samePath(directory, route.projectRoot(directory)),
    setExpanded: (directory: string, expanded: boolean) =>
      update((draft) => (draft.workspaceExpanded[pathKey(directory)] = expanded))
  }
}

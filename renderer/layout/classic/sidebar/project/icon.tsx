/*
 * Draws a project's tile: its avatar, a spinner while work goes on, and a dot for news the user
 * hasn't seen. The news is worked out from permission requests and notifications across the
 * project's root and its sandboxes, and its kind is put on the tile as data-news.
 */
import { createMemo, Show } from "solid-js"
import { Avatar } from "#renderer/kit/display/avatar.tsx"
import { Spinner } from "#renderer/kit/display/spinner.tsx"
import { pathKey } from "#renderer/kit/path-key.ts"
import { useNotification } from "#renderer/state/notification/notification.ts"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { displayName, getAvatarColors, getProjectAvatarSource } from "#renderer/state/project/avatar.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import "./project.css"

interface ProjectIconProps {
  project: LocalProject
  /** Shows a dot if something in the project needs the user's attention. */
  notify?: boolean
  /**
   * Independent of notify: the spinner can appear with or without a dot.
   */
  working?: boolean
  class?: string
}

export function ProjectIcon(props: ProjectIconProps) {
  const news = useProjectNews(() => props.project)
  const dot = () => (props.notify ? news() : undefined)
  return (
    <span data-component="project-tile" data-news={dot()} class={props.class}>
      <Avatar
        size="large"
        fallback={displayName(props.project)}
        src={getProjectAvatarSource(props.project.icon) ?? ""}
        {...getAvatarColors(props.project.icon?.color)}
      />
      <Show when={dot()}>
        <span data-slot="dot" />
      </Show>
      <Show when={props.working}>
        <Spinner />
      </Show>
    </span>
  )
}

/** Returns the most urgent event that the user hasn't seen in any of the project's directories. */
function useProjectNews(project: () => LocalProject) {
  const sync = useServerSync()
  const permission = usePermission()
  const notification = useNotification()
  // The root comes first, and a project without sandboxes is just its root.
  const directories = createMemo(() => [project().worktree, ...(project().sandboxes ?? [])])

  const hasPermissionRequest = createMemo(() => {
    const { data, peek, activity } = sync().session
    // Both sides of the comparison go through pathKey, so directories are matched by key and not
    // by their raw spelling.
    const keys = new Set(directories().map(pathKey))
    return Object.values(data.permission).some((requests) =>
      requests.some((request) => {
        // A session that peek doesn't find may still be known as active. If neither source gives a
        // directory, the request can't be assigned to a project and is ignored, as is one that is
        // answered automatically.
        const directory = peek(request.sessionID)?.directory ?? activity.active().get(request.sessionID)
        return directory !== undefined && keys.has(pathKey(directory)) && !permission.autoResponds(request, directory)
      })
    )
  })

  // The order of the checks is the ranking: with a pending request in one directory and an error
  // in another, the result is "permission". Undefined means no dot.
  return createMemo(() => {
    if (hasPermissionRequest()) return "permission"
    if (directories().some(notification.project.unseenHasError)) return "error"
    return directories().some((directory) => notification.project.unseenCount(directory) > 0) ? "unseen" : undefined
  })
}

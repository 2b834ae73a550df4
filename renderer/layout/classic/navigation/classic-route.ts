// Derives the current directory, session and project from the window's address.

import { useLocation, useParams } from "@solidjs/router"
import { createMemo } from "solid-js"
import { samePath } from "#renderer/kit/path-key.ts"
import type { ClassicRecord } from "#renderer/layout/classic/record.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { projectForDirectory } from "#renderer/state/project/workspace.ts"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

export type ClassicRoute = ReturnType<typeof createClassicRoute>

export function createClassicRoute(record: Readonly<ClassicRecord>) {
  const params = useParams<{ dir?: string; id?: string }>()
  const layout = useLayout()
  const bundle = useServerBundle({})
  const location = useLocation()
  // An address of the other design redirects at once, so the last directory stays meanwhile.
  const isRedirecting = () => /^\/(server|new-session)\b/.test(location.pathname)
  const directory = createMemo<string | undefined>(
    (last) => decodeSegment(params.dir) ?? (isRedirecting() ? last : undefined)
  )

  /** Returns the root of the project that contains a directory, or else the directory itself. */
  function projectRoot(path: string) {
    const { sync } = bundle()
    const storeOf = (directory: string) => sync.child(directory, { bootstrap: false })[0]
    const projects = layout.projects.list()
    // The address contains the server's path of a folder, but the project may have been opened through a symbolic link.
    const isSameFolder = ({ worktree }: { worktree: string }) => samePath(storeOf(worktree).path.directory, path)
    const listed = projectForDirectory(path, projects) ?? projects.find(isSameFolder)
    if (listed) return listed.worktree
    const orderEntry = Object.entries(record.workspaceOrder).find(([root, order]) =>
      [root, ...order].some((other) => samePath(other, path))
    )
    if (orderEntry) return orderEntry[0]
    // All folders outside a repository share one record, whose root belongs to none of them.
    return sync.data.project.find(({ id }) => id === storeOf(path).project && id !== "global")?.worktree ?? path
  }

  const root = createMemo(() => {
    const path = directory()
    return path && projectRoot(path)
  })
  const project = createMemo(() => layout.projects.list().find(({ worktree }) => worktree === root()))

  return { directory, sessionID: () => (params.dir ? params.id : undefined), root, project, projectRoot }
}

// The state of one server in the pages: its query cache, its clients, its mirrored data and its projects.

import { QueryClient } from "@tanstack/solid-query"
import { createComputed, createMemo, onCleanup, untrack } from "solid-js"
import type { Project } from "#common/records/project.ts"
import { pathKey, samePath } from "#renderer/kit/path-key.ts"
import { snapshot } from "#renderer/kit/state.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import type { DirectoryData } from "#renderer/sync/directory/data.ts"
import { createServerSyncContext, type ServerSync } from "#renderer/sync/mirror/server-mirror.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import type { ServerProjects } from "#renderer/sync/server/list/projects.ts"
import type { ListedProject } from "#renderer/sync/server/list/record.ts"
import { createServerSdkContext } from "#renderer/sync/server/sdk.ts"

export type ServerBundle = ReturnType<typeof createServerCtx>

/** A project of the user's list, together with the server's record of it. */
export type LocalProject = Partial<Project> & Readonly<ListedProject>

const RECENTLY_CLOSED_DISPLAY_LIMIT = 5

/** Is disposed with the reactive root in which it is created. */
export function createServerCtx(connection: ServerConnection, scope: ServerScope, projects: ServerProjects) {
  // Events say when to fetch again. When the browser is offline, a server on this computer can still be reached.
  const queryClient = new QueryClient({
    defaultOptions: {
      queries: { refetchOnReconnect: false, refetchOnMount: false, refetchOnWindowFocus: false, networkMode: "always" },
      mutations: { networkMode: "always" }
    }
  })
  onCleanup(() => queryClient.clear())
  const sdk = createServerSdkContext(connection, scope)
  const sync = createServerSyncContext(sdk, queryClient)

  const list = createMemo(() => projects.list().map((entry) => enrich(sync, entry)))
  const recentlyClosed = createMemo(() => {
    const known = new Set(sync.data.project.map(({ worktree }) => pathKey(worktree)))
    return projects
      .recentlyClosed()
      .filter((worktree) => known.has(pathKey(worktree)))
      .slice(0, RECENTLY_CLOSED_DISPLAY_LIMIT)
      .map((worktree) => enrich(sync, { worktree, expanded: false }))
  })

  // The server uses a folder's real path in its lists and events. A project that was opened through a symbolic link is
  // therefore stored under its real path as soon as that is known. Otherwise, it would be listed twice.
  createComputed(() => {
    for (const { worktree } of projects.list()) {
      const [{ path, projectMeta, icon }] = sync.child(worktree, { bootstrap: false })
      if (path.directory && !samePath(path.directory, worktree))
        untrack(() => moveProject(worktree, path.directory, { projectMeta, icon }))
    }
  })

  function moveProject(from: string, to: string, { projectMeta, icon }: Pick<DirectoryData, "projectMeta" | "icon">) {
    const isListed = projects.list().some(({ worktree }) => samePath(worktree, to))
    if (!isListed && projectMeta) sync.project.meta(to, snapshot(projectMeta))
    if (!isListed && icon) sync.project.icon(to, icon)
    projects.rename(from, to)
  }

  return { queryClient, sdk, sync, projects: { ...projects, list, recentlyClosed } }
}

function enrich(sync: ServerSync, entry: Readonly<ListedProject>): LocalProject {
  const [store] = sync.child(entry.worktree, { bootstrap: false })
  const metadata = sync.data.project.find(({ id, worktree }) =>
    store.project ? id === store.project : worktree === entry.worktree
  )
  // All folders outside of a repository share the record "global", so their names and icons are kept on this computer.
  const localMetadata = metadata && metadata.id !== "global" ? undefined : store.projectMeta
  const project = { ...metadata, ...localMetadata, ...entry }
  return { ...project, ...(store.icon && { icon: { ...project.icon, override: store.icon } }) }
}

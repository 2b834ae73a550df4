// Groups sessions by their folder.

import { pathKey } from "#common/path-key.ts"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import type { ListedSession } from "#renderer/sync/mirror/home.ts"

export interface SidebarProject {
  /** A path key, or `NO_PROJECT`. */
  directory: string
  name: string
  label: string
  sessions: ListedSession[]
}

/** The group of all conversations whose folder the app has created for them. */
export const NO_PROJECT = ""

export const projectOf = (directory: string) => (isManagedFolder(directory) ? NO_PROJECT : pathKey(directory))

/** `sessions` are sorted by time, and so are the groups. Projects without sessions follow in their own order. */
export function sidebarProjects(
  sessions: readonly ListedSession[],
  opened: readonly { worktree: string; name?: string | undefined }[]
): SidebarProject[] {
  const grouped = Map.groupBy(sessions, ({ directory }) => projectOf(directory))
  const names = new Map<string, string>()
  for (const { worktree, name } of opened) {
    const directory = projectOf(worktree)
    if (name && !names.has(directory)) names.set(directory, name)
    if (!grouped.has(directory)) grouped.set(directory, [])
  }

  const nameOf = (directory: string) => names.get(directory) ?? (getFilename(directory) || directory)
  const namesakes = Map.groupBy(grouped.keys(), nameOf)
  return [...grouped].map(([directory, sessions]) => {
    const name = nameOf(directory)
    const label = namesakes.get(name)?.length === 1 ? name : `${name} · ${getDirectory(directory)}`
    return { directory, name, label, sessions }
  })
}

// Groups sessions by their folder.

import { pathKey } from "#renderer/kit/path-key.ts"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import type { ListedSession } from "#renderer/sync/mirror/home.ts"

export interface SidebarProject {
  /** A path key, or `NO_PROJECT`. */
  directory: string
  name: string
  /** The end of the path to its folder, if another project has the same name. Otherwise empty. */
  place: string
  /** The name and the place. */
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
    const place = distinctPlace(directory, namesakes.get(name) ?? [])
    return { directory, name, place, label: place ? `${name} · ${place}` : name, sessions }
  })
}

/** Returns the last folders above the directory, as many as it takes to tell it from the others. */
function distinctPlace(directory: string, namesakes: readonly string[]) {
  const others = namesakes.filter((other) => other !== directory).map(foldersAbove)
  if (others.length === 0) return ""
  const ownFolders = foldersAbove(directory)
  const lastFolders = (folders: readonly string[], count: number) => folders.slice(-count).join("/")
  const counts = ownFolders.map((_, index) => index + 1)
  const count = counts.find((count) =>
    others.every((other) => lastFolders(other, count) !== lastFolders(ownFolders, count))
  )
  return count ? lastFolders(ownFolders, count) : getDirectory(directory)
}

const foldersAbove = (directory: string) => getDirectory(directory).split(/[/\\]/).filter(Boolean)

// A project consists of its worktree and its sandboxes, which are other directories that belong to it.

import { pathKey } from "#renderer/kit/path-key.ts"

interface ProjectPlace {
  readonly id?: string | undefined
  readonly worktree: string
  readonly sandboxes?: readonly string[] | undefined
}

export function projectForSession<Project extends ProjectPlace>(
  session: { projectID: string; directory: string },
  projects: readonly Project[],
  byID?: ReadonlyMap<string, Project>
) {
  const matchingProject = byID
    ? byID.get(session.projectID)
    : projects.find((project) => project.id === session.projectID)
  return matchingProject ?? projectForDirectory(session.directory, projects)
}

export function projectForDirectory<Project extends ProjectPlace>(directory: string, projects: readonly Project[]) {
  const key = pathKey(directory)
  return projects.find(({ worktree, sandboxes = [] }) => [worktree, ...sandboxes].some((path) => pathKey(path) === key))
}

/**
 * Returns the worktree to which a sandbox belongs, also if sandboxes are nested. Returns the directory itself if they
 * form a cycle.
 */
export function rootFor(directory: string, projects: readonly ProjectPlace[]) {
  const worktreeBySandbox = new Map(
    projects.flatMap(({ worktree, sandboxes = [] }) => sandboxes.map((sandbox) => [pathKey(sandbox), worktree]))
  )
  const visited = new Set<string>()
  for (let current = directory; !visited.has(current);) {
    visited.add(current)
    const owner = worktreeBySandbox.get(pathKey(current))
    if (owner === undefined) return current
    current = owner
  }
  return directory
}

/** Sorts directories: the root first, then in the user's order, then new ones. */
export function effectiveWorkspaceOrder(root: string, directories: readonly string[], order: readonly string[] = []) {
  const directoriesByKey = Map.groupBy([root, ...directories], pathKey)
  const keys = new Set([root, ...order, ...directories].map(pathKey))
  return [...keys].flatMap((key) => directoriesByKey.get(key)?.[0] ?? [])
}

/** Whether the app has created the folder for a draft. Recognises the path, because asking the main process is slow. */
export const isManagedFolder = (directory: string) =>
  /[/\\]workspaces[/\\][\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/.test(directory)

/** Whether the app has created the draft's folder for this draft, and not for another conversation. */
export const hasOwnFolder = ({ draftID, directory }: { draftID: string; directory: string }) =>
  isManagedFolder(directory) && directory.endsWith(draftID)

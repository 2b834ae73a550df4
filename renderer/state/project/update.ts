import type { ProjectUpdate } from "#common/records/project.ts"
import { upsert } from "#renderer/sync/read/sorted.ts"
import type { LocalProject, ServerBundle } from "#renderer/sync/server/bundle.ts"

/**
 * Returns false if the server can't change projects. Changes to folders outside of a repository are stored locally,
 * because they share one record.
 */
export async function updateProject(
  { sdk, sync }: ServerBundle,
  { id, worktree }: LocalProject,
  change: ProjectUpdate
) {
  if (!id || id === "global") {
    sync.project.meta(worktree, change)
    return true
  }
  if ((await sdk.protocol) === "v2") return false
  const { data } = await sdk.client.project.update({ projectID: id, directory: worktree, ...change })
  sync.update((draft) => upsert(draft.project, data))
  return true
}

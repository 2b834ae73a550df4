// Moves a project's records to a new identifier, which a repository gets when its remote changes.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"

interface Migration {
  readonly from: string
  readonly to: string
  /** The working tree that is being opened. */
  readonly sandbox: string
  /** Folders of other clones that still have the old identifier. The old project is kept while there are any. */
  readonly staying: readonly string[]
  readonly now: number
}

/** Returns the existing folders of a project that are outside of the given working trees. */
export const foldersElsewhere = Effect.fnUntraced(function* (
  db: SqlClient.SqlClient,
  projectID: string,
  worktrees: readonly string[]
) {
  const rows = yield* db<{ directory: string }>`
    SELECT directory FROM project_directory WHERE project_id = ${projectID}
    UNION SELECT directory FROM session WHERE project_id = ${projectID} ORDER BY directory`
  const others = rows.map((row) => row.directory).filter((folder) => !worktrees.some((tree) => contains(tree, folder)))
  return yield* Effect.filter(others, (folder) => Effect.promise(() => isDirectory(folder)), { concurrency: 8 })
})

/** If a project with the new identifier exists, it keeps its name, icon and commands. */
export const migrateProjectId = (db: SqlClient.SqlClient, { from, to, sandbox, staying, now }: Migration) =>
  Effect.gen(function* () {
    const movesAll = Number(staying.length === 0)
    yield* db`
      INSERT INTO project (id, worktree, sandboxes, vcs, name, icon_url, icon_url_override, icon_color, commands,
        time_created, time_updated, time_initialized)
      SELECT ${to}, iif(${movesAll}, worktree, ${sandbox}), iif(${movesAll}, sandboxes, '[]'), vcs, name, icon_url,
        icon_url_override, icon_color, commands, time_created, ${now}, time_initialized
      FROM project WHERE id = ${from} ON CONFLICT (id) DO NOTHING`

    const stayingFolders = db`(SELECT value FROM json_each(${JSON.stringify(staying)}))`
    yield* db`UPDATE session SET project_id = ${to} WHERE project_id = ${from} AND directory NOT IN ${stayingFolders}`
    // These entries are the only record that the server has made a copy and may remove it.
    yield* db`
      UPDATE OR IGNORE project_directory SET project_id = ${to}
      WHERE project_id = ${from} AND strategy IS NOT NULL AND directory NOT IN ${stayingFolders}`
    yield* db`DELETE FROM project_directory WHERE project_id = ${from} AND directory NOT IN ${stayingFolders}`
    if (movesAll) {
      yield* db`UPDATE workspace SET project_id = ${to} WHERE project_id = ${from}`
      return yield* db`DELETE FROM project WHERE id = ${from}`
    }
    yield* db`UPDATE project SET worktree = ${staying[0]} WHERE id = ${from} AND worktree NOT IN ${stayingFolders}`
    return yield* db`
      UPDATE project SET sandboxes = (
        SELECT json_group_array(value) FROM json_each(sandboxes) WHERE value IN ${stayingFolders} AND value <> worktree
      ) WHERE id = ${from}`
  }).pipe(db.withTransaction)

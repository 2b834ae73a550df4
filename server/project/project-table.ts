// The stored side of a project: what one opening of a folder changes in it.

import { Effect } from "effect"
import { type SqlClient } from "effect/sql"
import { type Project } from "#common/project.ts"

export const globalID = "global"

export interface Opening {
  readonly id: string
  /** The identifier that the repository had until now, if it was another. */
  readonly previous: string | undefined
  readonly directory: string
  /** The working tree that holds the directory. */
  readonly sandbox: string
  readonly vcs: "git" | undefined
  /** Working trees of the project that are no longer on disk. */
  readonly vanished: ReadonlySet<string>
  readonly now: number
}

interface Row {
  readonly id: string
  readonly worktree: string
  readonly vcs: "git" | null
  readonly name: string | null
  readonly icon_url: string | null
  readonly icon_url_override: string | null
  readonly icon_color: string | null
  readonly time_created: number
  readonly time_updated: number
  readonly time_initialized: number | null
  readonly sandboxes: string
  readonly commands: string | null
}

export const storedSandboxes = (db: SqlClient.SqlClient, id: string) =>
  Effect.map(db<Pick<Row, "sandboxes">>`SELECT sandboxes FROM project WHERE id = ${id}`, (rows) =>
    rows.flatMap(sandboxesOf)
  )

/** Changes only what this opening tells, since others open and rename the same project meanwhile. */
export const recordOpening = (db: SqlClient.SqlClient, opening: Opening) =>
  Effect.gen(function* () {
    const { id, previous, directory, sandbox, vcs = null, vanished, now } = opening
    if (previous !== undefined) yield* inherit(db, previous, opening)
    yield* db`
      INSERT INTO project (id, worktree, vcs, sandboxes, time_created, time_updated)
      VALUES (${id}, ${sandbox}, ${vcs}, '[]', ${now}, ${now}) ON CONFLICT (id) DO NOTHING`

    const [known] = yield* db<Row>`SELECT * FROM project WHERE id = ${id}`
    const worktree = id === globalID ? sandbox : known!.worktree
    const sandboxes = new Set(sandboxesOf(known!).filter((path) => !vanished.has(path)))
    if (id !== globalID && sandbox !== worktree) sandboxes.add(sandbox)
    const [row] = yield* db<Row>`
      UPDATE project SET worktree = ${worktree}, vcs = ${vcs}, sandboxes = ${JSON.stringify([...sandboxes])}, time_updated = ${now}
      WHERE id = ${id} RETURNING *`

    // A conversation stays with its folder, whatever has become of the repository around it.
    yield* db`UPDATE session SET project_id = ${id} WHERE project_id <> ${id} AND directory IN (${directory}, ${sandbox})`
    yield* db`
      INSERT INTO project_directory (project_id, directory, time_created) VALUES (${id}, ${sandbox}, ${now})
      ON CONFLICT DO NOTHING`
    if (previous !== undefined) yield* leave(db, previous, opening)
    return fromRow(row!)
  }).pipe(db.withTransaction)

/** A repository whose identifier changes, since it got another remote, keeps what the user set for its project. */
const inherit = (db: SqlClient.SqlClient, previous: string, { id, sandbox }: Opening) => db`
  INSERT INTO project (id, worktree, sandboxes, vcs, name, icon_url, icon_url_override, icon_color, commands,
    time_created, time_updated, time_initialized)
  SELECT ${id}, ${sandbox}, '[]', vcs, name, icon_url, icon_url_override, icon_color, commands,
    time_created, time_updated, time_initialized
  FROM project WHERE id = ${previous} ON CONFLICT (id) DO NOTHING`

/**
 * Copies of the repository, and folders in it that are open at this moment, still go by the old identifier. Their
 * conversations follow when they are opened the next time; until then the old project stays.
 */
const leave = Effect.fnUntraced(function* (db: SqlClient.SqlClient, previous: string, { id, sandbox }: Opening) {
  yield* db`DELETE FROM project_directory WHERE project_id = ${previous} AND directory = ${sandbox}`
  const [copy] = yield* db`SELECT 1 FROM project_directory WHERE project_id = ${previous}`
  if (copy !== undefined) return
  yield* db`UPDATE workspace SET project_id = ${id} WHERE project_id = ${previous}`
  yield* db`
    DELETE FROM project WHERE id = ${previous} AND NOT EXISTS (SELECT 1 FROM session WHERE project_id = ${previous})`
})

const sandboxesOf = ({ sandboxes }: Pick<Row, "sandboxes">): ReadonlyArray<string> => JSON.parse(sandboxes)

const fromRow = (row: Row): Project => {
  const icon = {
    ...(row.icon_url && { url: row.icon_url }),
    ...(row.icon_url_override && { override: row.icon_url_override }),
    ...(row.icon_color && { color: row.icon_color })
  }
  return {
    id: row.id,
    worktree: row.worktree,
    ...(row.vcs !== null && { vcs: row.vcs }),
    ...(row.name !== null && { name: row.name }),
    ...(Object.keys(icon).length > 0 && { icon }),
    ...(row.commands !== null && { commands: JSON.parse(row.commands) }),
    time: {
      created: row.time_created,
      updated: row.time_updated,
      ...(row.time_initialized !== null && { initialized: row.time_initialized })
    },
    sandboxes: sandboxesOf(row)
  }
}

// Reads and writes the `project` table.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import type { Project } from "#common/records/project.ts"
import { joinTransaction } from "#server/runtime/database/database.ts"

export const globalID = "global"

interface Opening {
  readonly id: string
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

export const listProjects = (db: SqlClient.SqlClient) =>
  Effect.map(db<Row>`SELECT * FROM project ORDER BY time_created, id`, (rows) => rows.map(fromRow))

export const readProject = (db: SqlClient.SqlClient, id: string) =>
  Effect.map(db<Row>`SELECT * FROM project WHERE id = ${id}`, ([row]) => row && fromRow(row))

/** Reads and writes in one transaction, since another server may change the same project concurrently. */
export const changeProject = (db: SqlClient.SqlClient, id: string, next: (project: Project) => Project) =>
  Effect.gen(function* () {
    const known = yield* readProject(db, id)
    if (known === undefined) return undefined
    const [row] = yield* db<Row>`UPDATE project SET ${db.update(toRow(next(known)))} WHERE id = ${id} RETURNING *`
    return fromRow(row!)
  }).pipe(db.withTransaction)

/** Adds a project unless it exists. */
export const addProject = (db: SqlClient.SqlClient, { id, worktree, now = Date.now() }: NewProject) =>
  db`
    INSERT INTO project (id, worktree, sandboxes, time_created, time_updated)
    VALUES (${id}, ${worktree}, '[]', ${now}, ${now}) ON CONFLICT (id) DO NOTHING`.pipe(
    joinTransaction(db),
    Effect.orDie
  )

interface NewProject {
  readonly id: string
  readonly worktree: string
  readonly now?: number
}

export const recordOpening = (db: SqlClient.SqlClient, { id, directory, sandbox, vcs, vanished, now }: Opening) =>
  Effect.gen(function* () {
    yield* addProject(db, { id, worktree: sandbox, now })
    const project = yield* changeProject(db, id, ({ vcs: _, ...known }) => {
      // If the project's folder was moved or renamed, the project points to its new place.
      const worktree = id === globalID || vanished.has(known.worktree) ? sandbox : known.worktree
      const others = id === globalID ? [] : [...new Set([...known.sandboxes, sandbox])]
      const sandboxes = others.filter((path) => path !== worktree && !vanished.has(path))
      return { ...known, worktree, ...(vcs && { vcs }), sandboxes, time: { ...known.time, updated: now } }
    })
    // A conversation belongs to its folder, so it moves to the project that this folder now belongs to.
    yield* db`UPDATE session SET project_id = ${id} WHERE project_id <> ${id} AND directory IN (${directory}, ${sandbox})`
    return project!
  }).pipe(db.withTransaction)

const toRow = ({
  worktree,
  vcs,
  name,
  icon,
  commands,
  time,
  sandboxes
}: Project): Omit<Row, "id" | "time_created"> => ({
  worktree,
  vcs: vcs ?? null,
  name: name ?? null,
  icon_url: icon?.url ?? null,
  icon_url_override: icon?.override ?? null,
  icon_color: icon?.color ?? null,
  time_updated: time.updated,
  time_initialized: time.initialized ?? null,
  sandboxes: JSON.stringify(sandboxes),
  commands: commands === undefined ? null : JSON.stringify(commands)
})

function fromRow(row: Row): Project {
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
    sandboxes: JSON.parse(row.sandboxes)
  }
}

// Reads and writes the `workspace` table.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import type { Workspace } from "#common/records/workspace.ts"
import { joinTransaction } from "#server/runtime/database/database.ts"

interface Row {
  readonly id: string
  readonly type: string
  readonly name: string
  readonly branch: string | null
  readonly directory: string | null
  readonly extra: string | null
  readonly project_id: string
  readonly time_used: number
}

const fromRow = ({ extra, project_id: projectID, time_used: timeUsed, ...row }: Row): Workspace => ({
  ...row,
  extra: extra === null ? null : JSON.parse(extra),
  projectID,
  timeUsed
})

const toRow = ({ extra, projectID, timeUsed, ...workspace }: Workspace): Row => ({
  ...workspace,
  extra: extra === null ? null : JSON.stringify(extra),
  project_id: projectID,
  time_used: timeUsed
})

export const workspaceTable = (db: SqlClient.SqlClient) => ({
  get: (id: string) =>
    Effect.map(Effect.orDie(db<Row>`SELECT * FROM workspace WHERE id = ${id}`), ([row]) => row && fromRow(row)),
  list: (projectID: string) =>
    Effect.map(Effect.orDie(db<Row>`SELECT * FROM workspace WHERE project_id = ${projectID} ORDER BY id`), (rows) =>
      rows.map(fromRow)
    ),
  insert: (workspace: Workspace) =>
    db`INSERT INTO workspace ${db.insert({ ...toRow(workspace) })}`.pipe(
      joinTransaction(db),
      Effect.orDie,
      Effect.asVoid
    ),
  remove: (id: string) =>
    db`DELETE FROM workspace WHERE id = ${id}`.pipe(joinTransaction(db), Effect.orDie, Effect.asVoid),
  /** The sessions of a workspace, with their parents. */
  sessions: (id: string) =>
    Effect.orDie(db<{ id: string; parent_id: string | null }>`
      SELECT id, parent_id FROM session WHERE workspace_id = ${id}`),
  /** The project's workspaces that have sessions which are not archived. */
  inUse: (projectID: string) =>
    Effect.map(
      Effect.orDie(db<Row>`
        SELECT * FROM workspace WHERE project_id = ${projectID}
          AND EXISTS (SELECT 1 FROM session WHERE workspace_id = workspace.id AND time_archived IS NULL)`),
      (rows) => rows.map(fromRow)
    )
})

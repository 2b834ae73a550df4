// Updates a database of any earlier version to the current tables, in one transaction. Only adds what is missing: the
// file may come from a version that is not listed here.
//
// Never recreate a table that others reference: dropping it would delete their rows. Add columns instead.

import { Effect } from "effect"
import type { SqlClient, SqlError } from "effect/sql"
import { attachmentTrigger, indexes, type Table, type TableName, tables } from "#server/runtime/database/schema.ts"

type Database = SqlClient.SqlClient

/** Oldest first. New tables, columns and indexes need no entry, because they are created from the schema. */
const migrations: readonly {
  readonly id: string
  readonly change?: (db: Database) => Effect.Effect<unknown, SqlError.SqlError>
}[] = [
  { id: "20260127222353_familiar_lady_ursula" },
  { id: "20260410174513_workspace-name" },
  { id: "20260427172553_slow_nightmare", change: (db) => db`DROP TABLE IF EXISTS session_entry` },
  { id: "20260510033149_session_usage", change: (db) => countUsage(db) },
  { id: "20260604172448_event_sourced_session_input", change: (db) => restartEventLog(db) },
  { id: "20260612174303_project_dir_strategy", change: (db) => rebuildProjectDirectories(db) },
  { id: "20261226093000_saved_permissions", change: (db) => dropFormerPermissions(db) },
  { id: "20261226093100_wider_indexes", change: (db) => dropNarrowIndexes(db) },
  { id: "20261228130000_trusted_folders", change: (db) => trustKnownFolders(db) }
]

/** `isOwn` tells that the tables are this server's, although a damaged file may have lost some. */
export const migrate = (db: Database, isOwn = false) =>
  Effect.gen(function* () {
    const existingTables = (yield* db<{ name: string }>`
      SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'`).map(({ name }) => name)
    if (!isOwn && existingTables.length > 0 && !existingTables.includes("session")) {
      return yield* Effect.fail(new Error("Database is not empty and has no session table"))
    }
    yield* refuseForeignTables(db, existingTables)

    if (isOwn)
      for (const table of Object.keys(tables))
        if (!existingTables.includes(table)) yield* completeTable(db, table as TableName)
    yield* completeTable(db, "migration")
    if (existingTables.length > 0) {
      const appliedMigrations = yield* readAppliedMigrations(db, existingTables)
      for (const { id, change } of migrations)
        if (change !== undefined && !appliedMigrations.includes(id)) yield* change(db)
    }
    for (const table of Object.keys(tables)) yield* completeTable(db, table as TableName)
    for (const { name, on, unique } of indexes) {
      yield* db.unsafe(`CREATE ${unique ? "UNIQUE " : ""}INDEX IF NOT EXISTS ${name} ON ${on}`)
    }
    yield* db.unsafe(attachmentTrigger)
    for (const { id } of migrations) {
      yield* db`INSERT OR IGNORE INTO migration (id, time_completed) VALUES (${id}, ${Date.now()})`
    }
  }).pipe(db.withTransaction)

const columnsOf = (db: Database, table: string) =>
  Effect.map(db<{ name: string }>`SELECT name FROM pragma_table_info(${table})`, (rows) => rows.map(({ name }) => name))

/** Refuses another program's database. Every version of this server has had the required columns of these tables. */
const refuseForeignTables = Effect.fnUntraced(function* (db: Database, existingTables: readonly string[]) {
  for (const name of ["session", "project", "message", "part", "todo"] as const) {
    if (!existingTables.includes(name)) continue
    const present = yield* columnsOf(db, name)
    for (const [column, definition] of Object.entries(tables[name].columns)) {
      if (present.includes(column) || !definition.includes("NOT NULL") || definition.includes("DEFAULT")) continue
      return yield* Effect.fail(new Error(`Its table ${name} has no column ${column}`))
    }
  }
})

/** Creates a table or its missing columns. */
const completeTable = Effect.fnUntraced(function* (db: Database, name: TableName) {
  const { columns, key }: Table = tables[name]
  const present = yield* columnsOf(db, name)
  const missing = Object.entries(columns).flatMap(([column, definition]) =>
    present.includes(column) ? [] : [`${column} ${definition}`]
  )
  if (present.length === 0) {
    yield* db.unsafe(`CREATE TABLE ${name} (${[...missing, ...(key === undefined ? [] : [key])].join(", ")})`)
    return
  }
  for (const column of missing) yield* db.unsafe(`ALTER TABLE ${name} ADD COLUMN ${column}`)
})

/** Returns the applied migrations. An earlier tool recorded them in another table, by name or only by time. */
const readAppliedMigrations = Effect.fnUntraced(function* (db: Database, existingTables: readonly string[]) {
  const appliedMigrations = (yield* db<{ id: string }>`SELECT id FROM migration`).map(({ id }) => id)
  const formerTable = existingTables.find((name) => name.endsWith("migrations"))
  if (appliedMigrations.length > 0 || formerTable === undefined) return appliedMigrations
  const records = yield* db<{ name?: string | null; created_at?: number | null }>`SELECT * FROM ${db(formerTable)}`
  if (records.some(({ name }) => name !== undefined)) return records.flatMap(({ name }) => name ?? [])

  const times = records.flatMap(({ created_at: time }) => time ?? [])
  const secondOf = (time: number) => new Date(time).toISOString().replace(/\D/g, "").slice(0, 14)
  const known = times.flatMap((time) => migrations.flatMap(({ id }) => (id.startsWith(`${secondOf(time)}_`) ? id : [])))
  // Some times may belong to migrations that are not listed here. If all are unknown, it is another program's database.
  if (known.length > 0 || times.length === 0) return known
  return yield* Effect.fail(new Error(`Legacy migration timestamp ${times[0]} does not match any known migration`))
})

const countUsage = Effect.fnUntraced(function* (db: Database) {
  if ((yield* columnsOf(db, "session")).includes("cost")) return
  yield* completeTable(db, "session")
  yield* db`
    UPDATE session SET cost = used.cost, tokens_input = used.input, tokens_output = used.output,
      tokens_reasoning = used.reasoning, tokens_cache_read = used.cache_read, tokens_cache_write = used.cache_write
    FROM (
      SELECT session_id,
        coalesce(sum(data ->> '$.cost'), 0) AS cost,
        coalesce(sum(data ->> '$.tokens.input'), 0) AS input,
        coalesce(sum(data ->> '$.tokens.output'), 0) AS output,
        coalesce(sum(data ->> '$.tokens.reasoning'), 0) AS reasoning,
        coalesce(sum(data ->> '$.tokens.cache.read'), 0) AS cache_read,
        coalesce(sum(data ->> '$.tokens.cache.write'), 0) AS cache_write
      FROM message WHERE data ->> '$.role' = 'assistant' GROUP BY session_id
    ) AS used
    WHERE used.session_id = session.id`
})

/** Deletes the old event log and the tables derived from it, whose format has changed. */
const restartEventLog = Effect.fnUntraced(function* (db: Database) {
  // Checks the tables, because the record of this migration may be missing or have another name.
  if ((yield* columnsOf(db, "session_input")).includes("admitted_seq")) return
  yield* completeTable(db, "session")
  yield* db`UPDATE session SET workspace_id = NULL`
  for (const table of ["session_input", "session_message", "event", "event_sequence", "workspace"]) {
    yield* db`DROP TABLE IF EXISTS ${db(table)}`
  }
})

const rebuildProjectDirectories = Effect.fnUntraced(function* (db: Database) {
  const columns = yield* columnsOf(db, "project_directory")
  if (columns.length === 0 || columns.includes("strategy")) return
  yield* db`ALTER TABLE project_directory RENAME TO former_project_directory`
  yield* completeTable(db, "project_directory")
  yield* db`
    INSERT OR IGNORE INTO project_directory (project_id, directory, type, time_created)
    SELECT project_id, directory, type, time_created FROM former_project_directory
    WHERE project_id IN (SELECT id FROM project)`
  yield* db`DROP TABLE former_project_directory`
})

/** Old permissions can't be converted to the current format. The user is asked again. */
const dropFormerPermissions = Effect.fnUntraced(function* (db: Database) {
  if (!(yield* columnsOf(db, "permission")).includes("action")) yield* db`DROP TABLE IF EXISTS permission`
})

const dropNarrowIndexes = (db: Database) =>
  Effect.forEach(
    ["message_session_idx", "part_message_idx", "session_message_session_type_idx"],
    (name) => db`DROP INDEX IF EXISTS ${db(name)}`
  )

/** Trusts all folders with conversations, because their settings were used before there was a question. */
const trustKnownFolders = Effect.fnUntraced(function* (db: Database) {
  // A damaged database may have lost the record of this migration, but not which folders the user trusts.
  if ((yield* columnsOf(db, "trusted_folder")).length > 0) return
  yield* completeTable(db, "trusted_folder")
  yield* db`
    INSERT OR IGNORE INTO trusted_folder (directory, reach, time_created)
    SELECT DISTINCT directory, 'project', ${Date.now()} FROM session`
})

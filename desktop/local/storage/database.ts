import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite"
import { messageText } from "#common/native/message-text.ts"
import { eraseDeletedStatement, shrinkDatabase } from "#common/node/sqlite-deleted.ts"
import { closeWithoutLog, lockOpening, removeLog, setForeignLogsAside } from "#common/node/sqlite-log.ts"
import { HttpError } from "#desktop/local/http/error.ts"

export type Database = ReturnType<typeof openDatabase>

/** Runs once, in a transaction. Must not be changed after its release: add a new migration instead. */
export interface Migration {
  name: string
  sql: string
  /**
   * Whether versions without this migration can go on using the database: it adds only tables and indexes, and columns
   * that new rows may lack.
   */
  isCompatible?: true
}

/** A record for `:name` placeholders, or a list of values for `?`. */
type Values = SQLInputValue[] | [Record<string, SQLInputValue>]

/** While another process uses the database. */
const TIMEOUT_MS = 5000

/** Opens the file at the first query, so that signing in works even if the database is damaged. */
export function openDatabase(path: string, migrations: readonly Migration[]) {
  let opened: DatabaseSync | undefined
  let isClosed = false
  const statements = new Map<string, StatementSync>()

  function connection() {
    if (isClosed) throw new Error("The database is closed")
    return (opened ??= connect(path, migrations))
  }

  function execute<Result>(method: "all" | "get" | "run", sql: string, values: Values) {
    const statement = statements.get(sql) ?? connection().prepare(sql)
    statements.set(sql, statement)
    // The type of the rows depends on the query, so the caller declares it.
    return Reflect.apply(statement[method], statement, values) as Result
  }

  return {
    all: <Row>(sql: string, ...values: Values) => execute<Row[]>("all", sql, values),
    get: <Row>(sql: string, ...values: Values) => execute<Row | undefined>("get", sql, values),
    run: (sql: string, ...values: Values) => execute<{ changes: number; lastInsertRowid: number }>("run", sql, values),
    /** Transactions can be nested. `work` must be synchronous. */
    transaction: <Result>(work: () => Result) => transact(connection(), work),
    close() {
      isClosed = true
      statements.clear()
      if (opened === undefined) return
      closeWithoutLog(path, opened)
      shrinkDatabase(path)
      opened = undefined
    }
  }
}

function connect(path: string, migrations: readonly Migration[]) {
  using _ = lockOpening(path, TIMEOUT_MS)
  for (const keptAt of setForeignLogsAside(path))
    console.warn(`Set aside the log of another state of ${path}: ${keptAt}`)
  const connection = new DatabaseSync(path, { timeout: TIMEOUT_MS })
  try {
    removeLog(connection)
    connection.exec(eraseDeletedStatement)
    // With FULL, data that was reported as saved survives a power failure.
    connection.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON")
    // Without a limit, the WAL file keeps the size of the largest import.
    connection.exec("PRAGMA journal_size_limit = 16777216")
    migrate(connection, migrations)
    return connection
  } catch (error) {
    connection.close()
    throw error
  }
}

function migrate(connection: DatabaseSync, migrations: readonly Migration[]) {
  connection.exec(`
    CREATE TABLE IF NOT EXISTS migration (name TEXT PRIMARY KEY) STRICT;
    CREATE TABLE IF NOT EXISTS compatible_migration (name TEXT PRIMARY KEY) STRICT`)
  const namesIn = (table: string) =>
    connection
      .prepare(`SELECT name FROM ${table}`)
      .all()
      .map((row) => String(row["name"]))
  const applied = namesIn("migration")
  const usable = new Set([...migrations.map(({ name }) => name), ...namesIn("compatible_migration")])
  if (applied.some((name) => !usable.has(name))) throw new HttpError("newer_data", messageText("local.newerData"))
  for (const { name, sql, isCompatible } of migrations) {
    if (applied.includes(name)) continue
    transact(connection, () => {
      connection.exec(sql)
      connection.prepare("INSERT INTO migration (name) VALUES (?)").run(name)
      if (isCompatible) connection.prepare("INSERT INTO compatible_migration (name) VALUES (?)").run(name)
    })
  }
}

function transact<Result>(connection: DatabaseSync, work: () => Result) {
  const [begin, commit, rollBack] = connection.isTransaction
    ? ["SAVEPOINT nested", "RELEASE nested", "ROLLBACK TO nested; RELEASE nested"]
    : ["BEGIN IMMEDIATE", "COMMIT", "ROLLBACK"]
  connection.exec(begin)
  try {
    const result = work()
    if (result instanceof Promise) throw new Error("A transaction must be synchronous")
    connection.exec(commit)
    return result
  } catch (error) {
    // SQLite has already rolled back if the disk is full.
    if (connection.isTransaction) connection.exec(rollBack)
    throw error
  }
}

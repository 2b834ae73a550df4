import { statSync } from "node:fs"
import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite"
import { messageText } from "#common/native/message-text.ts"
import { removeSync } from "#common/node/file-in-use.ts"
import { keepCopy } from "#common/node/sqlite-copy.ts"
import { eraseDeletedStatement, shrinkDatabase } from "#common/node/sqlite-deleted.ts"
import { closeWithoutLog, lockOpening, removeLog, setForeignLogsAside } from "#common/node/sqlite-log.ts"
import { isKnownDamaged, markDamaged, recoverDatabase, type Recovery } from "#common/node/sqlite-recovery.ts"
import { copyRows, isDamageError } from "#common/node/sqlite-rows.ts"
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

interface DatabaseOptions {
  /** The tables with what the user deletes. */
  deletableTables?: readonly string[]
  /** Statements that make the rest usable if a damaged database has lost rows and its search indexes. */
  repairs?: readonly string[]
  onRecovered?: (recovery: Recovery) => void
}

/** A record for `:name` placeholders, or a list of values for `?`. */
type Values = SQLInputValue[] | [Record<string, SQLInputValue>]

/** While another process uses the database. */
const TIMEOUT_MS = 5000

/** The user's text may exist only here. */
const MAX_COPY_AGE_MS = 60 * 60 * 1000

/** Opens the file at the first query. */
export function openDatabase(path: string, migrations: readonly Migration[], options: DatabaseOptions = {}) {
  let opened: { connection: DatabaseSync; copy: { close: () => void } } | undefined
  let isClosed = false
  const statements = new Map<string, StatementSync>()

  function connection() {
    if (isClosed) throw new Error("The database is closed")
    opened ??= { connection: connect(path, migrations, options), copy: copyRegularly() }
    return opened.connection
  }

  const copyRegularly = () =>
    keepCopy(path, {
      maxAgeMs: MAX_COPY_AGE_MS,
      deletableTables: options.deletableTables ?? [],
      onDamage: recoverNext,
      onError: (error) => console.warn(`Failed to copy ${path}`, error)
    })

  /** Has the next query open the file again, which recovers what can be read. */
  function recoverNext() {
    markDamaged(path)
    disconnect()
  }

  function disconnect() {
    statements.clear()
    if (opened === undefined) return
    opened.copy.close()
    closeWithoutLog(path, opened.connection)
    opened = undefined
  }

  function watchForDamage<Result>(work: () => Result) {
    try {
      return work()
    } catch (error) {
      if (isDamageError(error) && opened && !opened.connection.isTransaction) recoverNext()
      throw error
    }
  }

  function execute<Result>(method: "all" | "get" | "run", sql: string, values: Values) {
    return watchForDamage(() => {
      const statement = statements.get(sql) ?? connection().prepare(sql)
      statements.set(sql, statement)
      // The type of the rows depends on the query, so the caller declares it.
      return Reflect.apply(statement[method], statement, values) as Result
    })
  }

  return {
    all: <Row>(sql: string, ...values: Values) => execute<Row[]>("all", sql, values),
    get: <Row>(sql: string, ...values: Values) => execute<Row | undefined>("get", sql, values),
    run: (sql: string, ...values: Values) => execute<{ changes: number; lastInsertRowid: number }>("run", sql, values),
    /** Transactions can be nested. `work` must be synchronous. */
    transaction: <Result>(work: () => Result) => watchForDamage(() => transact(connection(), work)),
    close() {
      const isShrinkable = opened !== undefined
      isClosed = true
      disconnect()
      if (isShrinkable) shrinkDatabase(path)
    }
  }
}

function connect(path: string, migrations: readonly Migration[], { repairs = [], onRecovered }: DatabaseOptions) {
  using _ = lockOpening(path, TIMEOUT_MS)
  for (const keptAt of setForeignLogsAside(path))
    console.warn(`Set aside the log of another state of ${path}: ${keptAt}`)
  try {
    if (!isKnownDamaged(path)) return connectTo(path, migrations)
  } catch (error) {
    if (!isDamageError(error)) throw error
  }
  const recovery = recoverDatabase(path)
  console.error(`${path} was damaged`, recovery)
  onRecovered?.(recovery)
  addLostTables(path, migrations)
  const connection = connectTo(path, migrations)
  for (const sql of repairs) connection.exec(sql)
  return connection
}

/** Adds the tables that a recovered database has lost, as the migrations that it has had would make them. */
function addLostTables(path: string, migrations: readonly Migration[]) {
  using recovered = new DatabaseSync(path)
  using complete = new DatabaseSync(":memory:")
  const hasMigrations = recovered.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'migration'").get()
  const applied = hasMigrations ? namesIn(recovered, "migration") : []
  // An empty list would have all migrations run again.
  if (applied.length === 0) recovered.exec("DROP TABLE IF EXISTS migration")
  migrate(complete, applied.length > 0 ? migrations.filter(({ name }) => applied.includes(name)) : migrations)
  Array.from(copyRows(complete, recovered))
}

function connectTo(path: string, migrations: readonly Migration[]) {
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
    // The disk may be full. Later, an empty file would count as damaged.
    if (statSync(path).size === 0) removeSync(path)
    throw error
  }
}

function migrate(connection: DatabaseSync, migrations: readonly Migration[]) {
  connection.exec(`
    CREATE TABLE IF NOT EXISTS migration (name TEXT PRIMARY KEY) STRICT;
    CREATE TABLE IF NOT EXISTS compatible_migration (name TEXT PRIMARY KEY) STRICT`)
  const applied = namesIn(connection, "migration")
  const usable = new Set([...migrations.map(({ name }) => name), ...namesIn(connection, "compatible_migration")])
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

const namesIn = (connection: DatabaseSync, table: string) =>
  connection
    .prepare(`SELECT name FROM ${table}`)
    .all()
    .map((row) => String(row["name"]))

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

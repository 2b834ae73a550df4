// Stores unsent prompts and their attachments in an SQLite file.

import { createHash } from "node:crypto"
import { appendFileSync, existsSync } from "node:fs"
import { DatabaseSync } from "node:sqlite"
import { isRecord, parseJson } from "#common/json.ts"
import { moveSync } from "#common/node/file-in-use.ts"
import { eraseDeletedStatement, shrinkDatabase } from "#common/node/sqlite-deleted.ts"
import { closeWithoutLog, lockOpening, removeLog, setForeignLogsAside } from "#common/node/sqlite-log.ts"
import { isDamageError } from "#common/node/sqlite-rows.ts"
import { applyDraftChange } from "#common/page-store/draft-change.ts"
import type { StoreChange } from "#common/page-store/store-change.ts"
import { write } from "#desktop/shell/log/log.ts"
import { createSaver, renameDamagedFile } from "#desktop/shell/storage/trouble.ts"

/**
 * Milliseconds given to the saver with each change. Reads don't depend on it, since `get` looks at
 * the pending changes first.
 */
const FLUSH_DELAY_MS = 500

/**
 * Opens the draft file and returns its store. Documents wait in `pending` until the saver writes
 * them, whereas attachments are inserted at once, so an attachment is already in the file when a
 * draft that refers to it is written.
 */
export function createDesktopDraftStore(file: string) {
  const database = openOrReplace(file)
  const select = database.prepare("SELECT value FROM document WHERE key = ?")
  const upsert = database.prepare("INSERT OR REPLACE INTO document (key, value) VALUES (?, ?)")
  const remove = database.prepare("DELETE FROM document WHERE key = ?")
  const selectBlob = database.prepare("SELECT data FROM blob WHERE id = ?")
  const insertBlob = database.prepare("INSERT OR IGNORE INTO blob (id, data) VALUES (?, ?)")
  /** Changes that aren't committed yet. Null means that the document is deleted. */
  const pending = new Map<string, string | null>()

  // Writes all pending changes in one transaction. They are cleared only after the commit, so a
  // failed write keeps them for the next attempt.
  const saver = createSaver(file, () => {
    database.exec("BEGIN")
    try {
      for (const [key, value] of pending) {
        if (value === null) remove.run(key)
        else upsert.run(key, value)
      }
      database.exec("COMMIT")
      pending.clear()
    } finally {
      // After an error the transaction may still be open, and the next `BEGIN` would fail. After a
      // successful commit this does nothing.
      if (database.isTransaction) database.exec("ROLLBACK")
    }
  })

  function get(key: string) {
    // Asks `has` first, because a pending null must hide the row that is still in the database
    // until the next write.
    const value = pending.has(key) ? pending.get(key) : select.get(key)?.["value"]
    return typeof value === "string" ? value : null
  }

  function set(key: string, value: string | null) {
    pending.set(key, value)
    saver.saveLater(FLUSH_DELAY_MS)
  }

  return {
    get,
    set,
    /** Returns the new value. */
    change(key: string, change: StoreChange) {
      // Starts from the pending value if there is one, so two quick changes to a key build on each
      // other.
      const value = applyDraftChange(get(key), change)
      set(key, value)
      return value
    },
    putBlob(bytes: Uint8Array) {
      // The id follows from the content, so the same bytes get the same id, and a second insert is
      // ignored.
      const id = createHash("sha256").update(bytes).digest("hex")
      // SQLite would store an empty array as NULL.
      insertBlob.run(id, bytes.length > 0 ? bytes : new Uint8Array(1).subarray(1))
      return id
    },
    getBlob(id: string) {
      const data = selectBlob.get(id)?.["data"]
      return data instanceof Uint8Array ? data.slice() : null
    },
    flush: saver.flush,
    close() {
      // The saver ends first, because its write needs the open database.
      saver.close()
      closeWithoutLog(file, database)
      shrinkDatabase(file)
    }
  }
}

function openOrReplace(file: string) {
  try {
    return openDatabase(file)
  } catch (error) {
    // Only damage justifies a new file. Any other error goes on to the caller, and the drafts stay
    // where they are.
    if (!isDamageError(error)) throw error
    const keptAt = renameDamagedFile(file)
    // The log moves along under the matching name, so that it stays with its database and isn't
    // found beside the new one.
    if (existsSync(`${file}-wal`)) moveSync(`${file}-wal`, `${keptAt}-wal`)
    return openDatabase(file)
  }
}

function openDatabase(file: string) {
  // Created here, because SQLite would make the file readable for all users.
  appendFileSync(file, "", { mode: 0o600 })
  // Held until the function returns or throws, so it also covers the conversion and the purge
  // below.
  using _ = lockOpening(file)
  for (const keptAt of setForeignLogsAside(file)) write("storage", "set a foreign log aside", { keptAt }, "warn")
  const database = new DatabaseSync(file)
  try {
    removeLog(database)
    database.exec(`
      ${eraseDeletedStatement};
      PRAGMA journal_mode = WAL;
      CREATE TABLE IF NOT EXISTS document (key TEXT PRIMARY KEY, value TEXT NOT NULL);
      CREATE TABLE IF NOT EXISTS blob (id TEXT PRIMARY KEY, data BLOB NOT NULL)`)
    joinWindowTexts(database)
    purgeBlobs(database)
    return database
  } catch (error) {
    // Closed before the error goes on, because `openOrReplace` may rename the file, which Windows
    // refuses while it is open.
    database.close()
    throw error
  }
}

/**
 * Converts drafts of an earlier version, which stored the text of a second window in the same conversation under a key
 * of its own. The text becomes a displaced one, which the page adds to the history.
 */
function joinWindowTexts(database: DatabaseSync) {
  const select = database.prepare("SELECT value FROM document WHERE key = ?")
  const update = database.prepare("UPDATE document SET value = ? WHERE key = ?")
  const remove = database.prepare("DELETE FROM document WHERE key = ?")
  const read = (key: string) => parseJson(String(select.get(key)?.["value"]))

  for (const row of database.prepare("SELECT key FROM document WHERE key LIKE '%:prompt@'").all()) {
    const otherWindowKey = String(row["key"])
    const key = otherWindowKey.slice(0, -1)
    const record = read(key)
    const otherWindowDraft = read(otherWindowKey)
    // If either draft is unusable, both rows stay as they are.
    if (!isRecord(record) || !isRecord(otherWindowDraft)) continue
    // Takes up to two texts from each window, the replaced one before the current one. A missing
    // one becomes false or undefined here, and the filter for arrays drops it below.
    const texts = Object.values(otherWindowDraft)
      .filter(isRecord)
      .flatMap(({ replaced, prompt }) => [isRecord(replaced) && replaced["prompt"], prompt])
    const displaced = [record["displaced"], texts].flat().filter(Array.isArray)
    // Both rows change together, so an interruption can neither lose the text nor add it again at
    // the next start.
    database.exec("BEGIN")
    update.run(JSON.stringify({ ...record, displaced }), key)
    remove.run(otherWindowKey)
    database.exec("COMMIT")
  }
}

/**
 * Deletes the attachments that no draft refers to. It runs only on opening, so one that was just
 * stored isn't removed before its draft is saved.
 */
function purgeBlobs(database: DatabaseSync) {
  const used: string[] = []
  const collect = (name: string, member: unknown) => {
    // The reviver visits members at every depth, so `{"parts":[{"blob":{"id":"x"}}]}` yields `x`
    // wherever the page puts it.
    if (name === "blob" && isRecord(member) && typeof member["id"] === "string") used.push(member["id"])
    return member
  }
  for (const { key, value } of database.prepare("SELECT key, value FROM document").all()) {
    try {
      JSON.parse(String(value), collect)
    } catch {
      // A draft that can't be parsed may refer to any attachment, so the function ends before the
      // deletion.
      return write("storage", "kept all blobs, since a draft is not JSON", { key }, "warn")
    }
  }
  // The ids travel as one JSON parameter, whatever their number. With an empty list, every
  // attachment is deleted.
  database.prepare("DELETE FROM blob WHERE id NOT IN (SELECT value FROM json_each(?))").run(JSON.stringify(used))
}

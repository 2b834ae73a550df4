// Which state of a file each conversation has last read or written. A tool that would replace the file by what the model
// has in mind learns here whether somebody has changed it since.

import { Clock, Context, Effect, Layer } from "effect"
import type { SqlClient } from "effect/sql"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** A tool's call, by the message that holds it. */
export interface FileCall {
  readonly sessionID: string
  readonly messageID: string
}

/** The lines that a call has read. */
interface PageOfLines {
  readonly first: number
  /** The line behind the last one; absent at the end of the file. */
  readonly next?: number | undefined
}

/** Paths are real ones. A version is a text that changes with the content. */
export class KnownFiles extends Context.Service<
  KnownFiles,
  {
    /**
     * A page says nothing of what has changed before and behind it. Of a file that was known already, a new version counts
     * once all of its pages have been read.
     */
    readonly read: (call: FileCall, path: string, version: string, page: PageOfLines) => Effect.Effect<void>
    readonly written: (call: FileCall, path: string, version: string) => Effect.Effect<void>
    /**
     * What the model had in mind when it made the call; nothing for a file that it has never seen. What the same answer
     * reads comes too late for that, and a subagent that has not looked itself goes by what it was told.
     */
    readonly version: (call: FileCall, path: string) => Effect.Effect<string | undefined>
  }
>()("@kestrune/KnownFiles") {
  static readonly layer = Layer.effect(KnownFiles, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: KnownFiles,
    layer: KnownFiles.layer,
    dependencies: [Database.node]
  })
}

function* make() {
  const { db } = yield* Database
  /** Of files that were read in part. After a restart they have to be read from the beginning. */
  const begun = new Map<string, { readonly version: string; readonly pages: readonly PageOfLines[] }>()

  const isWhole = (file: string, version: string, page: PageOfLines) => {
    const earlier = begun.get(file)
    const pages = [...(earlier?.version === version ? earlier.pages : []), page]
    let reached = 1
    for (const { first, next = Infinity } of pages.toSorted((one, other) => one.first - other.first)) {
      if (first <= reached) reached = Math.max(reached, next)
    }
    if (reached === Infinity) begun.delete(file)
    else begun.set(file, { version, pages })
    return reached === Infinity
  }

  return KnownFiles.of({
    read: Effect.fnUntraced(function* ({ sessionID, messageID }, path, version, page) {
      const now = yield* Clock.currentTimeMillis
      const isKnown = isWhole(`${sessionID} ${path}`, version, page)
      // The session may have been deleted while its tools still ran.
      yield* db`
        INSERT OR IGNORE INTO known_file (session_id, path, message_id, version, is_written, time_created)
        SELECT id, ${path}, ${messageID}, ${version}, 0, ${now} FROM session WHERE id = ${sessionID}
          AND (${Number(isKnown)} OR NOT EXISTS
            (SELECT 1 FROM known_file WHERE session_id = ${sessionID} AND path = ${path}))`.pipe(db.withTransaction)
    }, ignored),

    written: Effect.fnUntraced(function* ({ sessionID, messageID }, path, version) {
      const now = yield* Clock.currentTimeMillis
      yield* db`
        INSERT OR REPLACE INTO known_file (session_id, path, message_id, version, is_written, time_created)
        SELECT id, ${path}, ${messageID}, ${version}, 1, ${now} FROM session WHERE id = ${sessionID}`.pipe(
        db.withTransaction
      )
    }, ignored),

    version: Effect.fnUntraced(function* ({ sessionID, messageID }, path) {
      const [row] = yield* db<{ readonly version: string }>`
        WITH RECURSIVE line (id, distance) AS (
          SELECT ${sessionID}, 0 UNION ALL
          SELECT parent_id, distance + 1 FROM session JOIN line USING (id) WHERE parent_id IS NOT NULL
        )
        SELECT version FROM known_file JOIN line ON session_id = line.id
        WHERE path = ${path} AND (is_written OR message_id <> ${messageID})
        ORDER BY distance, time_created DESC LIMIT 1`
      return row?.version
    }, Effect.orDie)
  })
}

/** Without the note, the model has to read the file once more than needed. That is no reason to fail a call. */
const ignored = <A, E, R>(work: Effect.Effect<A, E, R>) =>
  Effect.ignore(work, { log: "Warn", message: "a file was not noted as known" })

/** The messages have been taken back, and the files are as they were before. */
export const forgetKnownFiles = (db: SqlClient.SqlClient, sessionID: string, messages: readonly string[]) => db`
  DELETE FROM known_file WHERE session_id = ${sessionID}
    AND message_id IN (SELECT value FROM json_each(${JSON.stringify(messages)}))`

/** A copied conversation knows what the copied messages have read and written. */
export const copyKnownFiles = (
  db: SqlClient.SqlClient,
  { from, to, messages }: { readonly from: string; readonly to: string; readonly messages: readonly string[] }
) => db`
  INSERT INTO known_file (session_id, path, message_id, version, is_written, time_created)
  SELECT ${to}, path, message_id, version, is_written, time_created FROM known_file
  WHERE session_id = ${from} AND message_id IN (SELECT value FROM json_each(${JSON.stringify(messages)}))`

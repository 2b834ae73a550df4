// Which state of a file each conversation has last read or written. A tool that would replace the file by what the model
// has in mind learns here whether somebody has changed it since.

import { Clock, Context, Effect, Layer } from "effect"
import { type SqlClient } from "effect/sql"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** A tool's call, by the message that holds it. */
export interface FileCall {
  readonly sessionID: string
  readonly messageID: string
}

/** Paths are real ones. A version is a text that changes with the content. */
export class KnownFiles extends Context.Service<
  KnownFiles,
  {
    /** A page from the middle says nothing of what has changed behind it: it counts for a file that was not known at all. */
    readonly read: (call: FileCall, path: string, version: string, isToEnd: boolean) => Effect.Effect<void>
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

  return KnownFiles.of({
    read: Effect.fnUntraced(function* ({ sessionID, messageID }, path, version, isToEnd) {
      const now = yield* Clock.currentTimeMillis
      // The session may have been deleted while its tools still ran.
      yield* db`
        INSERT OR IGNORE INTO known_file (session_id, path, message_id, version, is_written, time_created)
        SELECT id, ${path}, ${messageID}, ${version}, 0, ${now} FROM session WHERE id = ${sessionID}
          AND (${Number(isToEnd)} OR NOT EXISTS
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
export const forgetKnownFiles = (db: SqlClient.SqlClient, sessionID: string, messages: ReadonlyArray<string>) => db`
  DELETE FROM known_file WHERE session_id = ${sessionID}
    AND message_id IN (SELECT value FROM json_each(${JSON.stringify(messages)}))`

/** A copied conversation knows what the copied messages have read and written. */
export const copyKnownFiles = (
  db: SqlClient.SqlClient,
  { from, to, messages }: { readonly from: string; readonly to: string; readonly messages: ReadonlyArray<string> }
) => db`
  INSERT INTO known_file (session_id, path, message_id, version, is_written, time_created)
  SELECT ${to}, path, message_id, version, is_written, time_created FROM known_file
  WHERE session_id = ${from} AND message_id IN (SELECT value FROM json_each(${JSON.stringify(messages)}))`

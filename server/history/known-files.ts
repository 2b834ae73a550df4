// Remembers which version of a file each conversation last read or wrote, so that a tool can refuse to overwrite
// changes that the model hasn't seen.

import { Clock, Context, Effect, Layer } from "effect"
import type { SqlClient } from "effect/sql"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Identifies a tool call by the message that contains it. */
export interface FileCall {
  readonly sessionID: string
  readonly messageID: string
}

/** The range of lines that a call has read. */
interface PageOfLines {
  readonly first: number
  /** The first line that was not read; undefined if the read reached the end of the file. */
  readonly next?: number | undefined
}

/** Expects real paths, without symbolic links. A version is any string that changes with the content. */
export class KnownFiles extends Context.Service<
  KnownFiles,
  {
    /**
     * Records that some lines were read. The first read of a file always counts. After that, a new version counts only
     * when all of it was read, because one page doesn't show changes elsewhere in the file.
     */
    readonly read: (call: FileCall, path: string, version: string, page: PageOfLines) => Effect.Effect<void>
    readonly written: (call: FileCall, path: string, version: string) => Effect.Effect<void>
    /**
     * Returns the version that the model knew when it made the call, or undefined if it has never seen the file. Reads
     * in the same answer don't count: their results came after the call was written. A subagent that hasn't seen the
     * file itself inherits the version from its parent session.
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
  /**
   * The pages read so far of files that were read in part. Lost on a restart, so such a file has to be read from the
   * beginning again.
   */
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

/** A failure here only makes the model read the file once more, so the tool call must not fail. */
const ignored = <A, E, R>(work: Effect.Effect<A, E, R>) =>
  Effect.ignore(work, { log: "Warn", message: "a file was not noted as known" })

/** For messages that were deleted or reverted: the model no longer knows what they read or wrote. */
export const forgetKnownFiles = (db: SqlClient.SqlClient, sessionID: string, messages: readonly string[]) => db`
  DELETE FROM known_file WHERE session_id = ${sessionID}
    AND message_id IN (SELECT value FROM json_each(${JSON.stringify(messages)}))`

/** Lets a forked conversation keep the file versions that its copied messages read or wrote. */
export const copyKnownFiles = (
  db: SqlClient.SqlClient,
  { from, to, messages }: { readonly from: string; readonly to: string; readonly messages: readonly string[] }
) => db`
  INSERT INTO known_file (session_id, path, message_id, version, is_written, time_created)
  SELECT ${to}, path, message_id, version, is_written, time_created FROM known_file
  WHERE session_id = ${from} AND message_id IN (SELECT value FROM json_each(${JSON.stringify(messages)}))`

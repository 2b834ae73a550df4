// Remembers which files each conversation has read or written, so that a tool can refuse to overwrite text that the
// model doesn't know.

import { Clock, Context, Effect, Layer } from "effect"
import type { SqlClient } from "effect/sql"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Identifies a tool call by the message that contains it. */
export interface FileCall {
  readonly sessionID: string
  readonly messageID: string
}

/** A range of lines, counted from 1. */
export interface Lines {
  readonly first: number
  /** The first line after the range; undefined if it reaches the end of the file. */
  readonly next?: number | undefined
}

export interface FileVersion {
  /** Any string that changes with the content. */
  readonly id: string
  /** One for each line, which tell later where the file has changed. Absent for a large file and an old version. */
  readonly lineHashes?: readonly number[] | undefined
}

/** Expects real paths, without symbolic links. */
export class KnownFiles extends Context.Service<
  KnownFiles,
  {
    /**
     * Records which lines were read completely. The first read of a file always makes its version known. After that, a
     * new version becomes known only when all of it was read, because one page doesn't show changes elsewhere.
     */
    readonly recordRead: (
      call: FileCall,
      path: string,
      version: FileVersion,
      lines: readonly Lines[]
    ) => Effect.Effect<void>
    /** `isWhole` tells whether the model knows all of the new text, and not only what it has changed. */
    readonly recordWrite: (call: FileCall, path: string, version: FileVersion, isWhole: boolean) => Effect.Effect<void>
    /**
     * Returns the version that the model knew when it made the call, or undefined if it has never seen the file. Reads
     * in the same answer don't count: their results came after the call was written. A subagent that hasn't seen the
     * file itself inherits the version from its parent session.
     */
    readonly version: (call: FileCall, path: string) => Effect.Effect<FileVersion | undefined>
    /**
     * Returns the lines of the version with this id that the model still had in its conversation when it made the call.
     * After it has seen another version, only a new read makes them known again: the user may have undone its edit.
     */
    readonly lines: (call: FileCall, path: string, version: string) => Effect.Effect<readonly Lines[]>
  }
>()("@kestrune/KnownFiles") {
  static readonly layer = Layer.effect(KnownFiles, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: KnownFiles,
    layer: KnownFiles.layer,
    dependencies: [Database.node]
  })
}

/** Returns the ranges that are missing in a file with this number of lines. */
export function missingLines(known: readonly Lines[], count: number): readonly Lines[] {
  const missingRanges: Lines[] = []
  let nextLine = 1
  for (const { first, next = Infinity } of known.toSorted((one, other) => one.first - other.first)) {
    if (first > count) break
    if (first > nextLine) missingRanges.push({ first: nextLine, next: first })
    nextLine = Math.max(nextLine, next)
  }
  return nextLine > count || nextLine === Infinity
    ? missingRanges
    : [...missingRanges, { first: nextLine, next: count + 1 }]
}

const maxDescribedRanges = 5

/** Such as "lines 2001 to 3000 are". */
export function describeLines(lines: readonly Lines[]) {
  const ranges = lines.map(({ first, next = Infinity }) =>
    next - first === 1 ? `${first}` : `${first} to ${next - 1}`
  )
  if (ranges.length === 1 && !ranges[0]!.includes(" ")) return `line ${ranges[0]} is`
  return `lines ${ranges.slice(0, maxDescribedRanges).join(", ")}${ranges.length > maxDescribedRanges ? " and others" : ""} are`
}

function* make() {
  const { db } = yield* Database

  const linesIn = (rows: readonly { readonly lines: string }[]) =>
    rows.flatMap(({ lines }) => JSON.parse(lines) as readonly Lines[])

  // The session may have been deleted while its tools still ran.
  const addLines = (
    { sessionID, messageID }: FileCall,
    path: string,
    version: string,
    lines: readonly Lines[],
    isWritten: boolean
  ) => db`
    INSERT INTO known_lines (session_id, path, message_id, version, is_written, lines)
    SELECT id, ${path}, ${messageID}, ${version}, ${Number(isWritten)}, ${JSON.stringify(lines)}
    FROM session WHERE id = ${sessionID}`

  /** Those of a long text take as much room as the text. Within this answer, the version before it still counts. */
  const forgetOldHashes = ({ sessionID, messageID }: FileCall, path: string) => db`
    UPDATE known_file SET line_hashes = NULL
    WHERE session_id = ${sessionID} AND path = ${path} AND message_id <> ${messageID} AND line_hashes IS NOT NULL
      AND time_created < (SELECT max(time_created) FROM known_file
        WHERE session_id = ${sessionID} AND path = ${path} AND message_id <> ${messageID})`

  return KnownFiles.of({
    recordRead: Effect.fnUntraced(
      function* (call, path, { id: version, lineHashes }, lines) {
        const { sessionID, messageID } = call
        const now = yield* Clock.currentTimeMillis
        yield* addLines(call, path, version, lines, false)
        const all = yield* db<{ lines: string }>`
          SELECT lines FROM known_lines WHERE session_id = ${sessionID} AND path = ${path} AND version = ${version}`
        const isWhole = missingLines(linesIn(all), Infinity).length === 0
        yield* db`
          INSERT OR IGNORE INTO known_file
            (session_id, path, message_id, version, is_written, time_created, line_hashes)
          SELECT id, ${path}, ${messageID}, ${version}, 0, ${now}, ${toJSON(lineHashes)} FROM session WHERE id = ${sessionID}
            AND (${Number(isWhole)} OR NOT EXISTS
              (SELECT 1 FROM known_file WHERE session_id = ${sessionID} AND path = ${path}))`
        yield* forgetOldHashes(call, path)
      },
      (work) => ignoreFailure(db.withTransaction(work))
    ),

    recordWrite: Effect.fnUntraced(
      function* (call, path, { id: version, lineHashes }, isWhole) {
        const { sessionID, messageID } = call
        const now = yield* Clock.currentTimeMillis
        yield* db`
          INSERT OR REPLACE INTO known_file
            (session_id, path, message_id, version, is_written, time_created, line_hashes)
          SELECT id, ${path}, ${messageID}, ${version}, 1, ${now}, ${toJSON(lineHashes)} FROM session WHERE id = ${sessionID}`
        yield* forgetOldHashes(call, path)
        if (isWhole) yield* addLines(call, path, version, [{ first: 1 }], true)
      },
      (work) => ignoreFailure(db.withTransaction(work))
    ),

    version: Effect.fnUntraced(function* ({ sessionID, messageID }, path) {
      const [row] = yield* db<{ readonly id: string; readonly hashes: string | null }>`
        WITH RECURSIVE line (id, distance) AS (
          SELECT ${sessionID}, 0 UNION ALL
          SELECT parent_id, distance + 1 FROM session JOIN line USING (id) WHERE parent_id IS NOT NULL
        )
        SELECT version AS id, line_hashes AS hashes FROM known_file JOIN line ON session_id = line.id
        WHERE path = ${path} AND (is_written OR message_id <> ${messageID})
        ORDER BY distance, time_created DESC LIMIT 1`
      return row && { id: row.id, ...(row.hashes !== null && { lineHashes: JSON.parse(row.hashes) }) }
    }, Effect.orDie),

    lines: ({ sessionID, messageID }, path, version) =>
      db<{ lines: string }>`
        SELECT lines FROM known_lines
        WHERE session_id = ${sessionID} AND path = ${path} AND version = ${version}
          AND (is_written OR message_id <> ${messageID})
          AND NOT EXISTS (
            SELECT 1 FROM known_file AS later
            WHERE later.session_id = ${sessionID} AND later.path = ${path} AND later.version <> ${version}
              AND later.message_id >= known_lines.message_id)`.pipe(Effect.map(linesIn), Effect.orDie)
  })
}

const toJSON = (lineHashes: FileVersion["lineHashes"]) => (lineHashes === undefined ? null : JSON.stringify(lineHashes))

/** A failure here only makes the model read the file once more, so the tool call must not fail. */
const ignoreFailure = <A, E, R>(work: Effect.Effect<A, E, R>) =>
  Effect.ignore(work, { log: "Warn", message: "a file was not noted as known" })

/** For messages that were deleted or reverted, also in part: the model no longer knows what they read or wrote. */
export const forgetKnownFiles = Effect.fnUntraced(function* (
  db: SqlClient.SqlClient,
  sessionID: string,
  messages: readonly string[]
) {
  const ids = JSON.stringify(messages)
  yield* db`
    DELETE FROM known_file WHERE session_id = ${sessionID} AND message_id IN (SELECT value FROM json_each(${ids}))`
  yield* db`
    DELETE FROM known_lines WHERE session_id = ${sessionID} AND message_id IN (SELECT value FROM json_each(${ids}))`
})

/** For the output of a read that was cleared to make room. */
export const forgetReadLines = (db: SqlClient.SqlClient, sessionID: string, messageID: string) => db`
  DELETE FROM known_lines WHERE session_id = ${sessionID} AND message_id = ${messageID} AND NOT is_written`

/** For a completed summary: only the messages after those that it covers are left of the conversation. */
export const forgetSummarisedLines = (db: SqlClient.SqlClient, sessionID: string, requestID: string) => db`
  DELETE FROM known_lines WHERE session_id = ${sessionID} AND message_id NOT IN (
    SELECT id FROM message WHERE session_id = ${sessionID} AND (time_created, id) >= (
      SELECT time_created, id FROM message WHERE id = coalesce(
        (SELECT data ->> 'tail_start_id' FROM part
          WHERE message_id = ${requestID} AND data ->> 'type' = 'compaction'),
        ${requestID})))`

/** Lets a forked conversation keep what its copied messages read or wrote. `copies` has their new identifiers. */
export const copyKnownFiles = Effect.fnUntraced(function* (
  db: SqlClient.SqlClient,
  { from, to, copies }: { readonly from: string; readonly to: string; readonly copies: ReadonlyMap<string, string> }
) {
  const ids = JSON.stringify(Object.fromEntries(copies))
  yield* db`
    INSERT INTO known_file (session_id, path, message_id, version, is_written, time_created, line_hashes)
    SELECT ${to}, known_file.path, copy.value, version, is_written, time_created, line_hashes
    FROM known_file JOIN json_each(${ids}) AS copy ON copy.key = message_id WHERE session_id = ${from}`
  yield* db`
    INSERT INTO known_lines (session_id, path, message_id, version, is_written, lines)
    SELECT ${to}, known_lines.path, copy.value, version, is_written, lines
    FROM known_lines JOIN json_each(${ids}) AS copy ON copy.key = message_id WHERE session_id = ${from}`
})

// Reads the part of a conversation that the model gets: the latest summary replaces everything before it.

import { Effect, Option } from "effect"
import type { SqlClient } from "effect/sql"
import type { SessionMessage } from "#common/records/v2/message.ts"
import { type MessageRow, readRow } from "#server/history/v2/row.ts"

interface Entry {
  readonly seq: number
  readonly message: SessionMessage
}

/**
 * Returns the messages from the latest summary on, oldest first. The baseline is the sequence number of the event with
 * which the model last got the complete context. Context changes up to it are left out. Later ones stay, even if a
 * summary came after them.
 */
const entriesForRunner = Effect.fn("SessionHistory.entriesForRunner")(function* (
  db: SqlClient.SqlClient,
  sessionID: string,
  baseline: number | null = null
) {
  const rows = yield* db<MessageRow>`
    SELECT id, session_id, type, seq, data FROM session_message
    WHERE session_id = ${sessionID}
      AND (type <> 'system' OR ${baseline} IS NULL OR seq > ${baseline})
      AND (
        seq >= coalesce((SELECT max(seq) FROM session_message WHERE session_id = ${sessionID} AND type = 'compaction'), 0)
        OR (type = 'system' AND seq > ${baseline})
      )
    ORDER BY seq`
  return yield* readRows(db, rows)
}, Effect.orDie)

/** Leaves out damaged messages, so that the conversation can continue. */
const readRows = Effect.fnUntraced(function* (db: SqlClient.SqlClient, rows: readonly MessageRow[]) {
  const entries: Entry[] = []
  for (const row of rows) {
    const message = yield* readRow(db, row)
    if (Option.isSome(message)) entries.push({ seq: row.seq, message: message.value })
    else yield* Effect.logError("a message that can't be read was left out", { messageID: row.id })
  }
  return entries
})

const loadForRunner = Effect.fn("SessionHistory.loadForRunner")(
  (db: SqlClient.SqlClient, sessionID: string, baseline?: number) =>
    Effect.map(entriesForRunner(db, sessionID, baseline), (entries) => entries.map(({ message }) => message))
)

const load = Effect.fn("SessionHistory.load")(function* (db: SqlClient.SqlClient, sessionID: string) {
  const [epoch] = yield* db<{ baseline_seq: number }>`
    SELECT baseline_seq FROM session_context_epoch WHERE session_id = ${sessionID}`
  return yield* loadForRunner(db, sessionID, epoch?.baseline_seq)
}, Effect.orDie)

/** Returns all messages, also those before the latest summary. */
const loadAll = Effect.fn("SessionHistory.loadAll")(function* (db: SqlClient.SqlClient, sessionID: string) {
  const rows = yield* db<MessageRow>`SELECT * FROM session_message WHERE session_id = ${sessionID} ORDER BY seq`
  return (yield* readRows(db, rows)).map(({ message }) => message)
}, Effect.orDie)

/** Returns this message and all later ones, or nothing if the conversation doesn't have it. */
const since = Effect.fn("SessionHistory.since")(function* (
  db: SqlClient.SqlClient,
  sessionID: string,
  messageID: string
) {
  const rows = yield* db<MessageRow>`
    SELECT * FROM session_message WHERE session_id = ${sessionID}
      AND seq >= (SELECT seq FROM session_message WHERE id = ${messageID} AND session_id = ${sessionID})
    ORDER BY seq`
  return (yield* readRows(db, rows)).map(({ message }) => message)
}, Effect.orDie)

/**
 * Adds the files of the newest prompt if the conversation was summarised before that prompt was answered, because a
 * summary can't contain pictures.
 */
const withFilesOfPrompt = Effect.fn("SessionHistory.withFilesOfPrompt")(function* (
  db: SqlClient.SqlClient,
  sessionID: string,
  messages: readonly SessionMessage[]
) {
  const [summary, ...rest] = messages
  if (summary?.type !== "compaction" || messages.some(({ type }) => type === "user")) return messages
  const rows = yield* db<MessageRow>`
    SELECT * FROM session_message WHERE session_id = ${sessionID} AND type = 'user' ORDER BY seq DESC LIMIT 1`
  const prompts = (yield* readRows(db, rows)).flatMap(({ message }) =>
    message.type === "user" && message.files?.length ? [{ ...message, text: "The files of the latest message:" }] : []
  )
  return [summary, ...prompts, ...rest]
}, Effect.orDie)

export const SessionHistory = { load, loadForRunner, entriesForRunner, loadAll, since, withFilesOfPrompt }

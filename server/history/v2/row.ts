// Maps messages to rows of the table "session_message": what queries need has columns, the rest is one JSON text.

import { Effect, Schema } from "effect"
import type { SqlClient } from "effect/sql"
import { parseJson } from "#common/json.ts"
import { SessionMessage } from "#common/records/v2/message.ts"
import { hasAttachments, restoreAttachments } from "#server/runtime/event/attachment.ts"

export interface MessageRow {
  readonly id: string
  readonly session_id: string
  readonly type: string
  readonly seq: number
  readonly data: string
}

export const toColumns = ({ id: _, type, ...data }: SessionMessage) => ({
  type,
  time_created: data.time.created,
  data: JSON.stringify(data)
})

/** Skips validation, and keeps references to attachments. For the projector, which writes the message again. */
export const fromUncheckedRow = ({ id, type, data }: Pick<MessageRow, "id" | "type" | "data">) =>
  ({ id, type, ...JSON.parse(data) }) as SessionMessage

const decode = Schema.decodeUnknownOption(SessionMessage)

/** Returns none if the row is damaged. */
export const readRow = Effect.fnUntraced(function* (db: SqlClient.SqlClient, { id, type, data }: MessageRow) {
  const message = parseJson(data) as object
  const restored = hasAttachments(data) ? yield* restoreAttachments(db, message) : message
  return decode({ ...restored, id, type })
})

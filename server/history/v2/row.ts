// Maps messages to rows of the table "session_message": what queries need has columns, the rest is one JSON text.

import { Schema } from "effect"
import { parseJson } from "#common/json.ts"
import { SessionMessage } from "#common/v2/message.ts"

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

/** Skips validation. For the projector, which reads only rows that it wrote itself. */
export const fromOwnRow = ({ id, type, data }: Pick<MessageRow, "id" | "type" | "data">) =>
  ({ id, type, ...JSON.parse(data) }) as SessionMessage

const decode = Schema.decodeUnknownOption(SessionMessage)

/** Returns none if the row is damaged. */
export const fromRow = ({ id, type, data }: MessageRow) => decode({ ...(parseJson(data) as object), id, type })

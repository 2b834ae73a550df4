// Maps messages and parts to table rows: identifiers have columns, the rest is one JSON text.

import type { Message, Part } from "#common/records/message.ts"

export interface MessageRow {
  readonly id: string
  readonly session_id: string
  readonly time_created: number
  readonly data: string
}

export interface PartRow {
  readonly id: string
  readonly message_id: string
  readonly session_id: string
  readonly data: string
}

export const messageToRow = ({ id, sessionID, ...data }: Message): MessageRow => ({
  id,
  session_id: sessionID,
  time_created: data.time.created,
  data: JSON.stringify(data)
})

export const messageFromRow = (row: MessageRow): Message => ({
  id: row.id,
  sessionID: row.session_id,
  ...JSON.parse(row.data)
})

export const partToRow = ({ id, sessionID, messageID, ...data }: Part): PartRow => ({
  id,
  message_id: messageID,
  session_id: sessionID,
  data: JSON.stringify(data)
})

export const partFromRow = (row: PartRow): Part => ({
  id: row.id,
  sessionID: row.session_id,
  messageID: row.message_id,
  ...JSON.parse(row.data)
})

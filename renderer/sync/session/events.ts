// The live events that the session store knows, by what they speak of.

import type { ServerEvent, ServerEventOf } from "#renderer/sync/server/event/event.ts"

export type RecordEvent = ServerEventOf<"session.created" | "session.updated" | "session.deleted">
export type MessageEvent = Extract<ServerEvent, { type: `message.${string}` }>

export const isRecordEvent = (event: ServerEvent): event is RecordEvent =>
  event.type === "session.created" || event.type === "session.updated" || event.type === "session.deleted"

export const isMessageEvent = (event: ServerEvent): event is MessageEvent => event.type.startsWith("message.")

/** Older servers name the session only inside the record. */
export function eventSessionID(event: MessageEvent) {
  if (event.type === "message.updated") return event.properties.info.sessionID
  if (event.type === "message.part.updated") return event.properties.part.sessionID
  return event.properties.sessionID
}

// The kinds of events that the session store handles.

import type { ServerEvent, ServerEventOf } from "#renderer/sync/server/event/event.ts"

export type RecordEvent = ServerEventOf<"session.created" | "session.updated" | "session.deleted">
export type MessageEvent = Extract<ServerEvent, { type: `message.${string}` }>

export const isRecordEvent = (event: ServerEvent): event is RecordEvent =>
  event.type === "session.created" || event.type === "session.updated" || event.type === "session.deleted"

export const isMessageEvent = (event: ServerEvent): event is MessageEvent => event.type.startsWith("message.")

/** Older servers send the session's id only inside of the message or part. */
export function eventSessionID(event: MessageEvent) {
  if (event.type === "message.updated") return event.properties.info.sessionID
  if (event.type === "message.part.updated") return event.properties.part.sessionID
  return event.properties.sessionID
}

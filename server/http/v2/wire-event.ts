// An event in the words of "/api/". One that begins a message brings it along, as clients will read it later.

import { isRecord, type JsonRecord } from "#common/json.ts"
import type { SessionEventItem } from "#common/v2/event.ts"
import { beginMessage } from "#server/history/v2/begin.ts"
import { toWire } from "#server/http/v2/wire-message.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"

/** `ordinal` is the place of the text that the event speaks of, among the texts of its kind in the answer. */
export function toWireEvent(event: PublishedEvent, ordinal?: number) {
  const { id, type, data, location, ...rest } = event
  const { directory, workspaceID } = location ?? {}
  const told = type.startsWith("session.next.") && isRecord(data) ? data : undefined
  return {
    id,
    ...(told ? wireForm(event, told, ordinal) : { type, data }),
    // The time that a message is stored with, else it would change by some milliseconds when it is read again.
    created: typeof told?.["timestamp"] === "number" ? told["timestamp"] : createdAt(id),
    ...rest,
    ...(directory !== undefined && { location: { directory, ...(workspaceID !== undefined && { workspaceID }) } })
  }
}

function wireForm(event: PublishedEvent, given: JsonRecord, ordinal: number | undefined) {
  const item = { type: event.type, data: given } as unknown as SessionEventItem
  const type = item.type.replace("session.next.", "session.")
  const { sessionID, timestamp: _timestamp, ...data } = item.data
  const told = (more: JsonRecord) => ({ type, data: { sessionID, ...more } })
  if (ordinal !== undefined) return told({ ...data, ordinal })

  const begun = beginMessage(item, event.metadata)
  const message = begun && { message: toWire(begun) }
  switch (item.type) {
    case "session.next.prompted":
      return { type: "session.input.promoted", data: { sessionID, inputID: item.data.messageID, ...message } }
    case "session.next.moved": {
      const { subdirectory: subpath, location, projectID } = item.data
      return told({ location, subpath, ...(projectID !== undefined && { projectID }) })
    }
    case "session.next.tool.progress":
    case "session.next.tool.success": {
      const { structured: metadata, timestamp: _at, ...output } = item.data
      return told({ ...output, metadata })
    }
    case "session.next.step.started":
      return told({ ...data, ...message })
    default:
      return told(message ?? data)
  }
}

/** An identifier holds the lower 36 bits of the milliseconds at which it was made, which come again every two years. */
function createdAt(id: string) {
  const now = Date.now()
  const time = Number.parseInt(id.slice(id.indexOf("_") + 1).slice(0, 9), 16)
  if (Number.isNaN(time)) return now
  const latest = now - (now % 2 ** 36) + time
  // Clocks of two servers may differ a little.
  return latest > now + 2 ** 35 ? latest - 2 ** 36 : latest
}

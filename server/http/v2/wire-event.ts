// Converts an event to the format of "/api/". One that starts a message includes that message in the form in which
// clients will read it later.

import { Effect } from "effect"
import { isRecord, type JsonRecord } from "#common/json.ts"
import type { SessionEventItem } from "#common/records/v2/event.ts"
import { beginMessage } from "#server/history/v2/begin.ts"
import { toWireMessage } from "#server/http/v2/wire-message.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"

/** `ordinal` is the position of the event's text among the texts of the same kind in its answer. */
export function toWireEvent(event: PublishedEvent, ordinal?: number) {
  const { id, type, data, location, ...rest } = event
  const { directory, workspaceID } = location ?? {}
  const sessionData = type.startsWith("session.next.") && isRecord(data) ? data : undefined
  return {
    id,
    ...(sessionData ? toWireForm(event, sessionData, ordinal) : { type, data }),
    // Uses the stored time of a message, so that it doesn't change by milliseconds when it is read again.
    created: typeof sessionData?.["timestamp"] === "number" ? sessionData["timestamp"] : createdAt(id),
    ...rest,
    ...(directory !== undefined && { location: { directory, ...(workspaceID !== undefined && { workspaceID }) } })
  }
}

function toWireForm(event: PublishedEvent, sessionData: JsonRecord, ordinal: number | undefined) {
  const item = { type: event.type, data: sessionData } as unknown as SessionEventItem
  const type = item.type.replace("session.next.", "session.")
  const { sessionID, timestamp: _timestamp, ...data } = item.data
  const wireEvent = (fields: JsonRecord) => ({ type, data: { sessionID, ...fields } })
  if (ordinal !== undefined) return wireEvent({ ...data, ordinal })

  const newMessage = beginMessage(item, event.metadata)
  const message = newMessage && { message: toWireMessage(newMessage) }
  switch (item.type) {
    case "session.next.prompted":
      return { type: "session.input.promoted", data: { sessionID, inputID: item.data.messageID, ...message } }
    case "session.next.moved": {
      const { subdirectory: subpath, location, projectID } = item.data
      return wireEvent({ location, subpath, ...(projectID !== undefined && { projectID }) })
    }
    case "session.next.tool.progress":
    case "session.next.tool.success": {
      const { structured: metadata, timestamp: _at, ...output } = item.data
      return wireEvent({ ...output, metadata })
    }
    case "session.next.step.started":
      return wireEvent({ ...data, ...message })
    default:
      return wireEvent(message ?? data)
  }
}

/** An identifier contains the last hexadecimal digits of its creation time. They repeat every two years. */
const timeDigits = 9
const repetitionMs = 16 ** timeDigits

function createdAt(id: string) {
  const now = Date.now()
  const time = Number.parseInt(id.slice(id.indexOf("_") + 1).slice(0, timeDigits), 16)
  if (Number.isNaN(time)) return now
  const latest = now - (now % repetitionMs) + time
  // Allows for small differences between the clocks of two servers.
  return latest > now + repetitionMs / 2 ? latest - repetitionMs : latest
}

const textKinds = ["text", "reasoning"] as const
const textEventPattern = /^session\.next\.(text|reasoning)\.(started|delta|ended)$/

/**
 * Returns a function that follows the events of answers, and tells the position of the text that each one belongs to.
 * Clients identify texts by it, but the model's stream uses its own names.
 */
function makeTextCounter() {
  /** The names of all texts of each unfinished answer. */
  const textNames = new Map<unknown, Record<(typeof textKinds)[number], unknown[]>>()
  return (event: PublishedEvent) => {
    if (!event.type.startsWith("session.next.") || !isRecord(event.data)) return undefined
    const { assistantMessageID: answer } = event.data
    if (event.type === "session.next.step.started") textNames.set(answer, { text: [], reasoning: [] })
    if (/^session\.next\.step\.(ended|failed)$/.test(event.type)) textNames.delete(answer)
    const [, kind, phase] = textEventPattern.exec(event.type) ?? []
    if (kind !== "text" && kind !== "reasoning") return undefined
    const names = textNames.get(answer)?.[kind]
    const name = event.data[`${kind}ID`]
    if (phase === "started") names?.push(name)
    // A name may occur more than once.
    return names?.lastIndexOf(name)
  }
}

/** Observes all answers, and returns a function for the position of an event's text. */
export const makeOrdinals = Effect.gen(function* () {
  const events = yield* EventV2Bridge
  const countText = makeTextCounter()
  const ordinals = new WeakMap<PublishedEvent, number>()
  const recordOrdinal = (event: PublishedEvent) => {
    const ordinal = countText(event)
    if (ordinal !== undefined) ordinals.set(event, ordinal)
  }
  const stop = yield* events.listen((event) => Effect.sync(() => recordOrdinal(event)))
  yield* Effect.addFinalizer(() => stop)
  return (event: PublishedEvent) => ordinals.get(event)
})

/** Converts stored events. `earlierEvents` contains what their answer had begun before. */
export function toWireEvents(events: readonly PublishedEvent[], earlierEvents: readonly PublishedEvent[]) {
  const countText = makeTextCounter()
  earlierEvents.forEach(countText)
  return events.map((event) => toWireEvent(event, countText(event)))
}

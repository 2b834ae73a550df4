// Shows readers of the second runtime the latest state of an unfinished answer, and ends it if its server has died.

import { Effect } from "effect"
import { MessageAbortedError } from "#common/records/message.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import type { SessionMessage } from "#common/records/v2/message.ts"
import { captureLiveTexts } from "#server/history/live-text.ts"
import { isWrittenElsewhere } from "#server/history/message/mark-aborted.ts"
import { SessionInput } from "#server/history/v2/input.ts"
import type { Database } from "#server/runtime/database/database.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

export const liveTextKey = (messageID: string, type: "text" | "reasoning", id: string) => `${messageID} ${type} ${id}`

/** Returns a function that adds text which isn't stored yet. Call this before the database is read. */
export function captureLiveMessages() {
  const withLiveText = captureLiveTexts()
  return (message: SessionMessage): SessionMessage => {
    if (message.type !== "assistant" || message.time.completed !== undefined) return message
    const content = message.content.map((item) =>
      item.type === "tool" || item.time.completed !== undefined
        ? item
        : withLiveText(liveTextKey(message.id, item.type, item.id), item)
    )
    return { ...message, content }
  }
}

interface LastAnswer {
  readonly id: string
  readonly server: string | null
  readonly workspace_id: string | null
  readonly directory: string
  readonly time_updated: number
  readonly completed: number | null
}

/** Marks the last answer as aborted if its server died while writing it. */
export function endCutOffAnswer({ db, servers }: Database["Service"], events: EventBus) {
  const findCutOffAnswer = Effect.fnUntraced(function* (sessionID: string) {
    const [last] = yield* db<LastAnswer>`
      SELECT message.id, server, workspace_id, directory, message.time_updated, data ->> '$.time.completed' AS completed
      FROM session_message AS message JOIN session ON session.id = session_id
      WHERE session_id = ${sessionID} AND message.type = 'assistant' ORDER BY seq DESC LIMIT 1`
    if (last === undefined || last.completed !== null || isWrittenElsewhere(last)) return undefined
    return last.server !== null && servers.isRunning(last.server) ? undefined : last
  })
  const endAnswer = Effect.fnUntraced(function* (sessionID: string) {
    // Another reader may have ended it meanwhile.
    const last = yield* findCutOffAnswer(sessionID)
    if (last === undefined) return
    const { name: type, data } = new MessageAbortedError({ message: "Aborted" }).toObject()
    const error = { type, message: data.message }
    const options = { location: { directory: last.directory } }
    const failure = { sessionID, timestamp: last.time_updated, assistantMessageID: last.id, error }
    yield* events.publish(SessionEvent.StepFailed, failure, options)
    // Waiting prompts become messages now, and are answered together with the next one. Those with attachments wait on,
    // because only a run reads attachments.
    for (const { id: messageID, prompt, delivery, timeCreated } of yield* SessionInput.pending(db, sessionID)) {
      if (delivery === "compact" || prompt.files || prompt.agents) break
      yield* events.publish(SessionEvent.Prompted, { sessionID, timestamp: timeCreated, messageID, prompt }, options)
    }
  }, db.withTransaction)

  return (sessionID: string) =>
    Effect.catchCause(
      Effect.flatMap(findCutOffAnswer(sessionID), (last) => (last === undefined ? Effect.void : endAnswer(sessionID))),
      // A conversation must be readable even if the disk is full.
      (cause) => Effect.logWarning("a cut-off answer could not be ended", { cause })
    )
}

// The answer of the second runtime that is being written: its readers see it as it is, whoever writes it.

import { Effect } from "effect"
import { MessageAbortedError } from "#common/message.ts"
import { SessionEvent } from "#common/v2/event.ts"
import type { SessionMessage } from "#common/v2/message.ts"
import { asTheyAre } from "#server/history/live-text.ts"
import { isWrittenElsewhere } from "#server/history/message/cut-off.ts"
import { SessionInput } from "#server/history/v2/input.ts"
import type { Database } from "#server/runtime/database/database.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

export const liveKey = (messageID: string, type: "text" | "reasoning", id: string) => `${messageID} ${type} ${id}`

/** Adds the words that are not stored yet. To be called before the reading. */
export function withLiveTexts() {
  const asItIs = asTheyAre()
  return (message: SessionMessage): SessionMessage => {
    if (message.type !== "assistant" || message.time.completed !== undefined) return message
    const content = message.content.map((item) =>
      item.type === "tool" || item.time.completed !== undefined
        ? item
        : asItIs(liveKey(message.id, item.type, item.id), item)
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

/** Ends the last answer as an abort does, when its server has died while it wrote it. */
export function endCutOffAnswer({ db, servers }: Database["Service"], events: EventBus) {
  const find = Effect.fnUntraced(function* (sessionID: string) {
    const [last] = yield* db<LastAnswer>`
      SELECT message.id, server, workspace_id, directory, message.time_updated, data ->> '$.time.completed' AS completed
      FROM session_message AS message JOIN session ON session.id = session_id
      WHERE session_id = ${sessionID} AND message.type = 'assistant' ORDER BY seq DESC LIMIT 1`
    if (last === undefined || last.completed !== null || isWrittenElsewhere(last)) return undefined
    return last.server !== null && servers.isRunning(last.server) ? undefined : last
  })
  const end = Effect.fnUntraced(function* (sessionID: string) {
    // Another reader may have done it meanwhile.
    const last = yield* find(sessionID)
    if (last === undefined) return
    const { name: type, data } = new MessageAbortedError({ message: "Aborted" }).toObject()
    const error = { type, message: data.message }
    const options = { location: { directory: last.directory } }
    const told = { sessionID, timestamp: last.time_updated, assistantMessageID: last.id, error }
    yield* events.publish(SessionEvent.StepFailed, told, options)
    // What the user has said meanwhile is answered with the next prompt. Attachments are read only then.
    for (const { id: messageID, prompt, delivery, timeCreated } of yield* SessionInput.pending(db, sessionID)) {
      if (delivery === "compact" || prompt.files || prompt.agents) break
      yield* events.publish(SessionEvent.Prompted, { sessionID, timestamp: timeCreated, messageID, prompt }, options)
    }
  }, db.withTransaction)

  return (sessionID: string) =>
    Effect.catchCause(
      Effect.flatMap(find(sessionID), (last) => (last === undefined ? Effect.void : end(sessionID))),
      // A conversation must be readable on a full disk too.
      (cause) => Effect.logWarning("a cut-off answer could not be ended", { cause })
    )
}

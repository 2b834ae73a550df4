// Derives the messages of the second runtime from its events, in the transaction that stores the events.

import { Clock, Effect, Layer } from "effect"
import type { SqlError, Statement } from "effect/sql"
import type { EventDefinition } from "#common/records/event.ts"
import { EmptyTokens } from "#common/records/session.ts"
import { SessionEvent, type SessionEventItem } from "#common/records/v2/event.ts"
import type { AssistantMessage, SessionMessage, ShellMessage } from "#common/records/v2/message.ts"
import { forgetKnownFiles } from "#server/history/known-files.ts"
import { timeOfUse } from "#server/history/session/record.ts"
import { fromRow as sessionFromRow, type SessionRow } from "#server/history/session/row.ts"
import { type AnswerEvent, applyAnswerEvent, withCompletedTime } from "#server/history/v2/answer.ts"
import { beginMessage } from "#server/history/v2/begin.ts"
import { markAnswerAborted } from "#server/history/v2/mark-aborted.ts"
import { withRefusal } from "#server/history/v2/refused-file.ts"
import { fromUncheckedRow, type MessageRow, toColumns } from "#server/history/v2/row.ts"
import { Database } from "#server/runtime/database/database.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { addDurableEvents } from "#server/runtime/event/registry.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

type EventHandlers = {
  readonly [Type in SessionEventItem["type"]]?: (
    data: Extract<SessionEventItem, { readonly type: Type }>["data"],
    seq: number,
    /** The event happened on another server and is replayed here. */
    isCopied: boolean
  ) => Effect.Effect<unknown, SqlError.SqlError>
}

/**
 * Required by every service that reads these messages. The second runtime is loaded late, and its events are registered
 * here.
 */
export const sessionProjector = LayerNode.makeGlobalNode({
  name: "session-projector",
  layer: Layer.effectDiscard(Effect.gen(make)),
  dependencies: [Database.node, EventV2.node]
})

function* make() {
  const { db, servers } = yield* Database
  const events = yield* EventV2
  addDurableEvents(SessionEvent)

  /** Returns the newest matching message. */
  const findNewest = <Message extends SessionMessage>(
    sessionID: string,
    type: Message["type"],
    condition: Statement.Fragment
  ) =>
    Effect.map(
      db<MessageRow>`
        SELECT id, type, data FROM session_message
        WHERE session_id = ${sessionID} AND type = ${type} AND ${condition} ORDER BY seq DESC LIMIT 1`,
      ([row]) => row && (fromUncheckedRow(row) as Message)
    )

  const insertMessage = Effect.fnUntraced(function* (
    sessionID: string,
    seq: number,
    message: SessionMessage,
    server: string
  ) {
    const time_updated = yield* Clock.currentTimeMillis
    const row = { id: message.id, session_id: sessionID, seq, server, ...toColumns(message), time_updated }
    yield* db`INSERT INTO session_message ${db.insert(row)}`
  })

  const updateMessage = Effect.fnUntraced(function* (sessionID: string, message: SessionMessage) {
    const row = { ...toColumns(message), time_updated: yield* Clock.currentTimeMillis }
    yield* db`UPDATE session_message SET ${db.update(row)} WHERE id = ${message.id} AND session_id = ${sessionID}`
  })

  /** Does nothing if the answer was reverted meanwhile. */
  const updateAnswer = Effect.fnUntraced(function* (event: AnswerEvent) {
    const { sessionID, assistantMessageID } = event.data
    const message = yield* findNewest<AssistantMessage>(sessionID, "assistant", db`id = ${assistantMessageID}`)
    const next = message && applyAnswerEvent(message, event)
    if (next !== undefined && next !== message) yield* updateMessage(sessionID, next)
  })

  const updateSession = (sessionID: string, columns: Partial<SessionRow>) =>
    db`UPDATE session SET ${db.update(columns)} WHERE id = ${sessionID}`
  const promote = (inputID: string, seq: number) =>
    db`UPDATE session_input SET promoted_seq = ${seq} WHERE id = ${inputID} AND promoted_seq IS NULL`

  /** Changes that an event makes besides creating or updating its message. */
  const eventHandlers: EventHandlers = {
    "session.next.input.admitted": ({ inputID: id, sessionID, prompt, delivery, timestamp: time_created }, seq) => {
      const row = {
        id,
        session_id: sessionID,
        prompt: JSON.stringify(prompt),
        delivery,
        admitted_seq: seq,
        time_created
      }
      return db`INSERT INTO session_input ${db.insert(row)}`
    },
    "session.next.prompted": Effect.fnUntraced(function* ({ messageID, sessionID, timestamp }, seq, isCopied) {
      yield* promote(messageID, seq)
      const timeUsed = isCopied ? timestamp : yield* timeOfUse(db, timestamp)
      yield* db`UPDATE session SET time_updated = max(time_updated, ${timeUsed}) WHERE id = ${sessionID}`
    }),
    "session.next.compaction.started": ({ messageID }, seq) => promote(messageID, seq),
    // The summary takes the place of all messages, and shortens what the newest ones have read.
    "session.next.compaction.ended": ({ sessionID }) => db`DELETE FROM known_lines WHERE session_id = ${sessionID}`,
    "session.next.agent.switched": ({ sessionID, agent }) => updateSession(sessionID, { agent }),
    "session.next.model.switched": ({ sessionID, model }) => updateSession(sessionID, { model: JSON.stringify(model) }),
    "session.next.moved": ({ sessionID, location, subdirectory: path, projectID, timestamp: time_updated }) => {
      const place = { directory: location.directory, workspace_id: location.workspaceID ?? null, path }
      return updateSession(sessionID, { ...place, ...(projectID && { project_id: projectID }), time_updated })
    },

    "session.next.files.refused": Effect.fnUntraced(function* ({ sessionID, messageIDs, ...refusal }) {
      const rows = yield* db<MessageRow>`
        SELECT id, type, data FROM session_message
        WHERE session_id = ${sessionID} AND ${db.in("id", messageIDs)}`
      yield* Effect.forEach(rows, (row) => updateMessage(sessionID, withRefusal(fromUncheckedRow(row), refusal)), {
        discard: true
      })
    }),
    "session.next.shell.ended": Effect.fnUntraced(function* ({ sessionID, callID, output, timestamp }) {
      const shell = yield* findNewest<ShellMessage>(sessionID, "shell", db`data ->> 'callID' = ${callID}`)
      if (shell !== undefined) yield* updateMessage(sessionID, { ...withCompletedTime(shell, timestamp), output })
    }),
    "session.next.step.started": Effect.fnUntraced(function* ({ sessionID, timestamp }) {
      const last = yield* findNewest<AssistantMessage>(sessionID, "assistant", db`1`)
      // The previous answer has no end, so its step was cut off, for example by a crash.
      if (last?.time.completed === undefined && last)
        yield* updateMessage(sessionID, markAnswerAborted(last, timestamp))
    }),
    // The database adds the numbers up, so that no concurrent step is lost. The session's time of last use stays.
    "session.next.step.ended": Effect.fnUntraced(function* ({ sessionID, timestamp, ...step }) {
      const { input, output, reasoning, cache } = step.tokens
      const [row] = yield* db<SessionRow>`
        UPDATE session SET
          cost = cost + ${step.cost}, tokens_input = tokens_input + ${input}, tokens_output = tokens_output + ${output},
          tokens_reasoning = tokens_reasoning + ${reasoning}, tokens_cache_read = tokens_cache_read + ${cache.read},
          tokens_cache_write = tokens_cache_write + ${cache.write}
        WHERE id = ${sessionID} RETURNING *`
      if (row === undefined) return
      const { cost = 0, tokens = EmptyTokens } = sessionFromRow(row)
      yield* events.publish(SessionEvent.UsageUpdated, { sessionID, timestamp, cost, tokens })
    }),

    "session.next.revert.staged": ({ sessionID, revert, timestamp: time_updated }) =>
      updateSession(sessionID, { revert: JSON.stringify(revert), time_updated }),
    "session.next.revert.cleared": ({ sessionID, timestamp: time_updated }) =>
      updateSession(sessionID, { revert: null, time_updated }),
    "session.next.revert.committed": Effect.fnUntraced(function* ({ sessionID, messageID, timestamp: time_updated }) {
      const removed = yield* db<{ readonly id: string }>`
        DELETE FROM session_message WHERE session_id = ${sessionID}
          AND seq > (SELECT seq FROM session_message WHERE id = ${messageID} AND session_id = ${sessionID})
        RETURNING id`
      yield* forgetKnownFiles(
        db,
        sessionID,
        removed.map(({ id }) => id)
      )
      // The deleted messages may include changes of the context, so the model has to get all of it again.
      yield* db`DELETE FROM session_context_epoch WHERE session_id = ${sessionID}`
      yield* updateSession(sessionID, { revert: null, time_updated })
    })
  }

  const projectEvent = Effect.fnUntraced(function* (
    { type, data, metadata, durable }: PublishedEvent,
    copy: { readonly ownerID?: string } | undefined
  ) {
    if (durable === undefined)
      return yield* Effect.die(new Error("Durable Session event is missing aggregate sequence"))
    const event = { type, data } as SessionEventItem
    const handleEvent = eventHandlers[event.type] as EventHandlers["session.next.prompted"]
    yield* handleEvent?.(event.data as never, durable.seq, copy !== undefined) ?? Effect.void
    const message = beginMessage(event, metadata)
    if (message !== undefined) {
      return yield* insertMessage(event.data.sessionID, durable.seq, message, copy?.ownerID ?? servers.ownName)
    }
    if ("assistantMessageID" in event.data) yield* updateAnswer(event as AnswerEvent)
  }, Effect.orDie)

  const durable = Object.values(SessionEvent).filter((definition: EventDefinition) => definition.durable !== undefined)
  yield* Effect.forEach(durable, (definition) => events.project(definition, projectEvent), { discard: true })
}

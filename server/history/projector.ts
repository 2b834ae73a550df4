// Updates the tables of conversations from their events, for sessions of this server and for copies from another one.

import { Clock, Effect } from "effect"
import type { Statement } from "effect/sql"
import { isSummary } from "#common/compaction.ts"
import { Event } from "#common/records/event.ts"
import type { Part } from "#common/records/message.ts"
import { forgetKnownFiles, forgetReadLines, forgetSummarisedLines } from "#server/history/known-files.ts"
import { messageToRow, partToRow } from "#server/history/message/row.ts"
import { toRow } from "#server/history/session/row.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"

export const registerProjectors = Effect.gen(function* () {
  const { db, servers } = yield* Database
  const events = yield* EventV2Bridge
  const run = (statement: Statement.Statement<object>) => Effect.orDie(Effect.asVoid(statement))

  yield* events.project(Event.SessionCreated, ({ data }) =>
    run(db`INSERT INTO session ${db.insert({ ...toRow(data.info) })}`)
  )
  yield* events.project(Event.SessionUpdated, ({ data }) =>
    run(db`UPDATE session SET ${db.update({ ...toRow(data.info) }, ["id"])} WHERE id = ${data.sessionID}`)
  )
  yield* events.project(Event.SessionDeleted, ({ data }) => run(db`DELETE FROM session WHERE id = ${data.sessionID}`))

  yield* events.project(
    Event.MessageUpdated,
    Effect.fnUntraced(function* ({ data }, copy) {
      const row = {
        ...messageToRow(data.info),
        server: copy?.ownerID ?? servers.ownName,
        time_updated: yield* Clock.currentTimeMillis
      }
      yield* run(db`
        INSERT INTO message ${db.insert(row)}
        ON CONFLICT (id) DO UPDATE SET time_updated = excluded.time_updated, data = excluded.data`)
      if (isSummary(data.info)) yield* run(forgetSummarisedLines(db, data.sessionID, data.info.parentID))
    })
  )
  yield* events.project(
    Event.MessageRemoved,
    Effect.fnUntraced(function* ({ data: { sessionID, messageID } }) {
      yield* run(db`DELETE FROM message WHERE id = ${messageID} AND session_id = ${sessionID}`)
      yield* Effect.orDie(forgetKnownFiles(db, sessionID, [messageID]))
    })
  )

  yield* events.project(
    Event.PartUpdated,
    Effect.fnUntraced(function* ({ data }) {
      const now = yield* Clock.currentTimeMillis
      const row = { ...partToRow(data.part), time_created: now, time_updated: now }
      yield* run(db`
        INSERT INTO part ${db.insert(row)}
        ON CONFLICT (id) DO UPDATE SET time_updated = excluded.time_updated, data = excluded.data`)
      if (isCleared(data.part)) yield* run(forgetReadLines(db, data.sessionID, data.part.messageID))
    })
  )
  yield* events.project(
    Event.PartRemoved,
    Effect.fnUntraced(function* ({ data: { sessionID, messageID, partID } }) {
      yield* run(db`DELETE FROM part WHERE id = ${partID} AND message_id = ${messageID}`)
      yield* Effect.orDie(forgetKnownFiles(db, sessionID, [messageID]))
    })
  )
})

const isCleared = (part: Part) =>
  part.type === "tool" && part.state.status === "completed" && part.state.time.compacted !== undefined

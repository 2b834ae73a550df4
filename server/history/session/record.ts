// Reads and changes the record of a session. Each change publishes the complete record.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import { Event } from "#common/records/event.ts"
import type { Session } from "#common/records/session.ts"
import { fromRow, type SessionRow } from "#server/history/session/row.ts"
import { Database, joinTransaction } from "#server/runtime/database/database.ts"
import { sessionNotFound } from "#server/runtime/error/not-found.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"

/**
 * Returns the time for a session that is used now. It is later than those of all other sessions, even if the clock once
 * ran ahead.
 */
export const timeOfUse = Effect.fnUntraced(function* (db: SqlClient.SqlClient, now: number) {
  const [last] = yield* db<{ time: number | null }>`SELECT max(time_updated) AS time FROM session`
  return Math.max(now, (last?.time ?? 0) + 1)
}, Effect.orDie)

export type SessionRecords = Effect.Success<typeof makeSessionRecords>

export const makeSessionRecords = Effect.gen(function* () {
  const { db } = yield* Database
  const events = yield* EventV2Bridge

  const get = Effect.fn("Session.get")(
    function* (sessionID: string) {
      const [row] = yield* db<SessionRow>`SELECT * FROM session WHERE id = ${sessionID}`
      if (row === undefined) return yield* sessionNotFound(sessionID)
      return fromRow(row)
    },
    Effect.catchTag("SqlError", Effect.die)
  )

  /** Publishes nothing if `next` returns the same object. */
  const change = (sessionID: string, next: (session: Session) => Session) =>
    Effect.gen(function* () {
      const session = yield* get(sessionID)
      const info = next(session)
      if (info !== session) yield* events.publish(Event.SessionUpdated, { sessionID, info })
    }).pipe(joinTransaction(db), Effect.catchTag("SqlError", Effect.die))

  return { get, change }
})

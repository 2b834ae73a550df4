// Reads the conversations of the second runtime.

import { Context, Effect, Layer, Option, Schema } from "effect"
import type { SqlClient } from "effect/sql"
import type { SessionMessage } from "#common/records/v2/message.ts"
import type { ListAnchor, SessionInfoV2 } from "#common/records/v2/session.ts"
import { isComplete, isInFolder, titleContains } from "#server/history/session/list.ts"
import type { SessionRow } from "#server/history/session/row.ts"
import { type EventPage, readEvents } from "#server/history/v2/events.ts"
import { SessionHistory } from "#server/history/v2/history.ts"
import { infoFromRow } from "#server/history/v2/info.ts"
import { captureLiveMessages, endCutOffAnswer } from "#server/history/v2/live-answer.ts"
import { sessionProjector } from "#server/history/v2/projector.ts"
import { type MessageRow, readRow } from "#server/history/v2/row.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class SessionNotFoundError extends Schema.TaggedError<SessionNotFoundError>()("Session.NotFoundError", {
  sessionID: Schema.String
}) {}

/**
 * Names the damaged row, so that a caller can tell which message stopped the page.
 */
export class MessageDecodeError extends Schema.TaggedError<MessageDecodeError>()("Session.MessageDecodeError", {
  sessionID: Schema.String,
  messageID: Schema.String
}) {}

type Order = "asc" | "desc"
type Direction = "previous" | "next"

interface SessionListFilter {
  /**
   * Carries the time besides the id, because the list is sorted by both. It still marks a place
   * when its session is gone.
   */
  readonly anchor?: ListAnchor
  readonly order?: Order
  readonly directory?: string
  readonly workspaceID?: string
  readonly project?: string
  /** A folder of the project. Includes its subfolders. */
  readonly subpath?: string
  /** Null asks for sessions without a parent. */
  readonly parentID?: string | null
  readonly search?: string
  readonly limit?: number
}

interface MessagePageFilter {
  readonly sessionID: string
  /**
   * The cursor's message itself isn't part of the page.
   */
  readonly cursor?: { readonly id: string; readonly direction: Direction }
  readonly order?: Order
  /**
   * Without a limit, all matching rows are returned.
   */
  readonly limit?: number
}

/**
 * `context`, `message`, `messages` and `events` call `endCutOff` before their final read, so they
 * show its result. `get`, `list` and `runnerContext` don't.
 */
export class SessionStore extends Context.Service<
  SessionStore,
  {
    readonly get: (sessionID: string) => Effect.Effect<SessionInfoV2 | undefined>
    readonly list: (filter: SessionListFilter) => Effect.Effect<readonly SessionInfoV2[]>
    /** The messages that the model would get now. */
    readonly context: (sessionID: string) => Effect.Effect<readonly SessionMessage[]>
    readonly runnerContext: (sessionID: string, baseline?: number) => Effect.Effect<readonly SessionMessage[]>
    /**
     * Gives undefined for an unknown id. A damaged row ends in a defect here, while `messages` has
     * a typed error for it.
     */
    readonly message: (
      messageID: string
    ) => Effect.Effect<{ readonly sessionID: string; readonly message: SessionMessage } | undefined>
    /** Returns a page of all messages. An unknown cursor gives an empty page. */
    readonly messages: (
      filter: MessagePageFilter
    ) => Effect.Effect<readonly SessionMessage[], SessionNotFoundError | MessageDecodeError>
    readonly events: (
      page: EventPage
    ) => Effect.Effect<Effect.Success<ReturnType<typeof readEvents>>, SessionNotFoundError>
  }
>()("@kestrune/v2/SessionStore") {
  static readonly layer = Layer.effect(SessionStore, Effect.gen(make))
  /**
   * Nothing here uses a service of `sessionProjector`. It is a dependency so that its projections
   * are registered before anything is read.
   */
  static readonly node = LayerNode.makeGlobalNode({
    service: SessionStore,
    layer: SessionStore.layer,
    dependencies: [Database.node, EventV2.node, sessionProjector]
  })
}

function* make() {
  const database = yield* Database
  const { db } = database
  const endCutOff = endCutOffAnswer(database, yield* EventV2)

  const get = Effect.fn("SessionStore.get")(function* (sessionID: string) {
    const [row] = yield* db<SessionRow>`SELECT * FROM session WHERE id = ${sessionID}`
    return row && infoFromRow(row)
  }, Effect.orDie)

  // Separates two kinds of failure: a database error becomes a defect, and a row that can't be
  // decoded stays an error that the caller can handle.
  const decode = (row: MessageRow) =>
    Effect.flatMap(
      Effect.orDie(readRow(db, row)),
      Option.match({
        onSome: Effect.succeed,
        onNone: () => Effect.fail(new MessageDecodeError({ sessionID: row.session_id, messageID: row.id }))
      })
    )

  return SessionStore.of({
    get,
    list: Effect.fn("SessionStore.list")((filter) => listSessions(db, filter)),
    context: Effect.fn("SessionStore.context")((sessionID) =>
      Effect.andThen(endCutOff(sessionID), SessionHistory.load(db, sessionID))
    ),
    runnerContext: Effect.fn("SessionStore.runnerContext")((sessionID, baseline) =>
      SessionHistory.loadForRunner(db, sessionID, baseline)
    ),

    message: Effect.fn("SessionStore.message")(function* (messageID) {
      // Captured before the row is read, so the live text is never taken later than the row it is
      // merged into.
      const withLiveText = captureLiveMessages()
      // This is a query that runs anew each time it is yielded. The first run finds the session,
      // and the second sees what `endCutOff` has changed.
      const read = db<MessageRow>`SELECT * FROM session_message WHERE id = ${messageID}`
      const [found] = yield* read
      if (found === undefined) return undefined
      yield* endCutOff(found.session_id)
      const [row] = yield* read
      // The message can be gone by the second read, so the row is checked again.
      return row && { sessionID: row.session_id, message: withLiveText(yield* decode(row)) }
    }, Effect.orDie),

    messages: Effect.fn("SessionStore.messages")(function* ({ sessionID, cursor, order = "desc", limit = -1 }) {
      // Without this check an unknown session would look like one that has no messages.
      if ((yield* get(sessionID)) === undefined) return yield* new SessionNotFoundError({ sessionID })
      yield* endCutOff(sessionID)
      const withLiveText = captureLiveMessages()
      const { isAscending, toRequestedOrder } = queryOrder(order, cursor?.direction ?? "next")
      const where = [db`session_id = ${sessionID}`]
      if (cursor !== undefined) {
        // An unknown cursor, or one of another session, makes this NULL. No comparison with NULL
        // is true in SQL, so the page is empty.
        const place = db`(SELECT seq FROM session_message WHERE id = ${cursor.id} AND session_id = ${sessionID})`
        where.push(isAscending ? db`seq > ${place}` : db`seq < ${place}`)
      }
      const rows = yield* Effect.orDie(db<MessageRow>`
        SELECT * FROM session_message WHERE ${db.and(where)}
        ORDER BY seq ${db.literal(isAscending ? "ASC" : "DESC")} LIMIT ${limit}`)
      // Rows are put in order before decoding, and the first damaged one fails the whole page.
      return yield* Effect.forEach(toRequestedOrder(rows), (row) => Effect.map(decode(row), withLiveText))
    }),

    events: Effect.fn("SessionStore.events")(function* (page) {
      const { sessionID } = page
      if ((yield* get(sessionID)) === undefined) return yield* new SessionNotFoundError({ sessionID })
      yield* endCutOff(sessionID)
      return yield* readEvents(db, page)
    })
  })
}

const listSessions = Effect.fnUntraced(function* (db: SqlClient.SqlClient, filter: SessionListFilter) {
  // SQLite takes a negative limit as no limit.
  const { anchor, order = "desc", directory, workspaceID, project, subpath, parentID, search, limit = -1 } = filter
  const { isAscending, toRequestedOrder } = queryOrder(order, anchor?.direction ?? "next")
  const where = [isComplete(db)]
  if (directory !== undefined) where.push(db`directory = ${directory}`)
  if (workspaceID !== undefined) where.push(db`workspace_id = ${workspaceID}`)
  if (project !== undefined) where.push(db`project_id = ${project}`)
  // An empty path sets no condition, unlike an empty `directory`, which is compared as it is.
  if (subpath) where.push(isInFolder(db, subpath))
  // Undefined means any parent. Null needs its own condition, because `parent_id = NULL` is never
  // true in SQL.
  if (parentID !== undefined) where.push(parentID === null ? db`parent_id IS NULL` : db`parent_id = ${parentID}`)
  if (search !== undefined) where.push(titleContains(db, search))
  if (anchor !== undefined) {
    const place = db`(${anchor.time}, ${anchor.id})`
    // Compares the time first and the id only among equal times, so sessions created in the same
    // millisecond are neither skipped nor repeated. Both columns must be sorted in the same
    // direction for this to hold.
    where.push(isAscending ? db`(time_created, id) > ${place}` : db`(time_created, id) < ${place}`)
  }
  // A sort direction is part of the SQL text and can't be a bound parameter. Only these two words
  // can get here.
  const sqlOrder = db.literal(isAscending ? "ASC" : "DESC")
  const rows = yield* db<SessionRow>`
    SELECT * FROM session WHERE ${db.and(where)} ORDER BY time_created ${sqlOrder}, id ${sqlOrder} LIMIT ${limit}`
  return toRequestedOrder(rows).map(infoFromRow)
}, Effect.orDie)

/**
 * Returns in which order to query the rows beyond a cursor, nearest first, and how to put them into the requested
 * order.
 */
function queryOrder(order: Order, direction: Direction) {
  // True for "asc" with "next" and for "desc" with "previous", the two cases in which the rows
  // beyond the cursor are the greater ones.
  const isAscending = (order === "asc") === (direction === "next")
  return {
    isAscending,
    // For "asc" and "previous" before row 10 with a limit of 2, the query runs downwards and finds
    // 9, 8. Reversed, the page is 8, 9; an ascending query would have taken the two rows farthest
    // away.
    toRequestedOrder: <Row>(rows: readonly Row[]) => (direction === "previous" ? rows.toReversed() : rows)
  }
}

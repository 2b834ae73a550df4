// Routes for the messages of a conversation of the second runtime, and its stored events.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { WireMessage } from "#common/records/v2/wire.ts"
import { cursorOf } from "#server/history/cursor.ts"
import { type MessageDecodeError, SessionStore } from "#server/history/v2/store.ts"
import { api, operation, sendUnvalidated } from "#server/http/route.ts"
import {
  InvalidCursorError,
  MessageNotFoundError,
  SessionNotFoundError,
  UnknownError,
  withApiErrors
} from "#server/http/v2/error.ts"
import { WireEventSchema } from "#server/http/v2/event-schema.ts"
import { cursorField, orderField } from "#server/http/v2/session-list.ts"
import { SharedMiddleware } from "#server/http/v2/session-location.ts"
import { toWireEvents } from "#server/http/v2/wire-event.ts"
import { toWireMessage } from "#server/http/v2/wire-message.ts"

const text = Schema.String
const optional = Schema.optionalKey
const params = { sessionID: text }
const path = "/api/session/:sessionID/message"

/**
 * A cursor carries the order as well as the anchor message and the direction, so a client that
 * follows it keeps the order of the first page without sending it again.
 */
const cursors = cursorOf(
  Schema.Struct({
    id: text,
    order: Schema.Literals(["asc", "desc"]),
    direction: Schema.Literals(["previous", "next"])
  })
)

/** The default limits. */
const [pageLength, eventPageLength] = [50, 100]

/**
 * Both keys are optional as keys, not as undefined values. The history handler relies on this when
 * it spreads the query over its defaults.
 */
const SessionHistoryQuery = {
  limit: optional(
    Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 100 })).annotate({
      description: "Maximum number of events to return. Defaults to 100."
    })
  ),
  after: optional(
    Schema.Natural.annotate({
      description: "The sequence number of the last event that the client has. Defaults to the beginning."
    })
  )
}

/**
 * The schema accepts order and cursor together; the rule against combining them is enforced in
 * page(), which answers InvalidCursorError. The get route declares no SessionNotFoundError,
 * because a message that does not belong to the session in the path counts as a missing message.
 */
export const MessageGroupV2 = HttpApiGroup.make("server.message")
  .add(
    HttpApiEndpoint.get("list", path, {
      params,
      query: {
        limit: optional(
          Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 200 })).annotate({
            description:
              "Maximum number of messages to return. When omitted, the endpoint returns its default page size."
          })
        ),
        order: orderField("Message"),
        cursor: cursorField(" Do not combine with order.")
      },
      success: Schema.Struct({
        data: Schema.Array(WireMessage),
        cursor: Schema.Struct({ previous: optional(text), next: optional(text) })
      }).annotate({ identifier: "SessionMessagesResponse" }),
      error: [InvalidCursorError, SessionNotFoundError, UnknownError]
    }).annotateMerge(
      operation(
        "v2.session.messages",
        "Get session messages",
        "Retrieve projected messages for a session. Items keep the requested order across pages; use cursor.next or cursor.previous to move through the ordered timeline."
      )
    ),
    HttpApiEndpoint.get("get", `${path}/:messageID`, {
      params: { ...params, messageID: text },
      success: Schema.Struct({ data: WireMessage }),
      error: [MessageNotFoundError, UnknownError]
    }).annotateMerge(operation("v2.session.message", "Get session message")),
    HttpApiEndpoint.get("history", "/api/session/:sessionID/history", {
      params,
      query: SessionHistoryQuery,
      success: Schema.Struct({ data: Schema.Array(WireEventSchema), hasMore: Schema.Boolean }),
      error: SessionNotFoundError
    }).annotateMerge(
      operation(
        "v2.session.history",
        "Get stored events",
        "The events of a session that a client has missed, oldest first. They tell neither what waits for the user nor whether the session still runs."
      )
    )
  )
  .middleware(SharedMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "messages", description: "Experimental message routes." }))

export const MessageHandlersV2 = HttpApiBuilder.group(api.add(MessageGroupV2), "server.message", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("MessageV2HttpApi.list")(({ params, query }) => sendUnvalidated(page(params.sessionID, query))),
    get: Effect.fn("MessageV2HttpApi.get")(function* ({ params: { sessionID, messageID } }) {
      // The lookup uses the message ID alone, so it can find a message of any session. The check
      // below ties the result to the session in the path.
      const found = yield* withDecodeErrors(SessionStore.use((store) => store.message(messageID)))
      // The optional chaining covers two cases at once: when nothing was found, undefined differs
      // from sessionID as well. A message of session "a" requested under session "b" therefore
      // gives the same error as an ID that does not exist.
      if (found?.sessionID !== sessionID) {
        return yield* new MessageNotFoundError({ sessionID, messageID, message: `Message not found: ${messageID}` })
      }
      // The message is already at hand, so it is wrapped in Effect.succeed to go through the same
      // sender as the list route.
      return yield* sendUnvalidated(Effect.succeed({ data: toWireMessage(found.message) }))
    }),
    history: Effect.fn("MessageV2HttpApi.history")(function* ({ params, query }) {
      // The order of the spreads matters: the default limit comes first so that a limit in the
      // query replaces it. With limit=20 the store gets 20, and without one it gets 100. This line
      // only builds the effect; the store is read when it is yielded below.
      const page = SessionStore.use((store) => store.events({ limit: eventPageLength, ...params, ...query }))
      const { events, begun, hasMore } = yield* withApiErrors(page)
      return yield* sendUnvalidated(Effect.succeed({ data: toWireEvents(events, begun), hasMore }))
    })
  })
)

interface Query {
  readonly limit?: number
  readonly order?: "asc" | "desc"
  readonly cursor?: string
}

/**
 * Reads one page of messages in either direction. A first request has no cursor and gets up to 50
 * messages in descending order, unless it names a limit or an order. A later request sends a
 * cursor from the previous answer. The limit is not part of the cursor, so a client that wants a
 * page size other than the default has to send it each time.
 */
const page = Effect.fnUntraced(function* (sessionID: string, { limit = pageLength, order, cursor }: Query) {
  const refuse = (message: string) => new InvalidCursorError({ message })
  // The cursor already fixes the order, so a request with both is refused even when the two agree.
  if (cursor !== undefined && order !== undefined) return yield* refuse("Cursor cannot be combined with order")
  // The decoder returns undefined for a cursor that it cannot read. The check below has to look at
  // the raw cursor too, because undefined also stands for a request without one.
  const decoded = cursor === undefined ? undefined : cursors.decode(cursor)
  if (cursor !== undefined && decoded === undefined) return yield* refuse("Invalid cursor")

  // At most one of the first two values is present here, since a request with both has been
  // refused. The cursor's order must reach the store unchanged, or the next page would run against
  // the one before it.
  const pageOrder = decoded?.order ?? order ?? "desc"
  // withDecodeErrors sits inside, so a damaged message has become an UnknownError before
  // withApiErrors handles the failures. One damaged message fails the whole page.
  const messages = yield* withApiErrors(
    withDecodeErrors(
      SessionStore.use((store) =>
        store.messages({ sessionID, order: pageOrder, limit, ...(decoded && { cursor: decoded }) })
      )
    )
  )
  // On an empty page both are undefined, and the answer then has an empty cursor object. On a page
  // with one message both are that message.
  const first = messages[0]
  const last = messages.at(-1)
  // Each cursor is anchored at an edge of this page. For a page of m9, m8, m7, previous points
  // from m9 and next from m7. A page with messages carries both cursors whether or not more
  // messages exist, so a client learns that it has reached an end from an empty page.
  return {
    data: messages.map(toWireMessage),
    cursor: {
      ...(first && { previous: cursors.encode({ id: first.id, order: pageOrder, direction: "previous" }) }),
      ...(last && { next: cursors.encode({ id: last.id, order: pageOrder, direction: "next" }) })
    }
  }
})

/** Converts the error of a damaged message. Only the log names the message. */
const withDecodeErrors = <A, E, R>(messages: Effect.Effect<A, E | MessageDecodeError, R>) =>
  Effect.catchIf(
    messages,
    (error): error is MessageDecodeError => (error as MessageDecodeError)._tag === "Session.MessageDecodeError",
    ({ sessionID, messageID }) => {
      // The first eight characters of a UUID are its first group of hex digits, which gives
      // something like err_3f2a9c1e. The same value goes into the log entry and the answer, so
      // that a report from a user can be matched with the log.
      const ref = `err_${crypto.randomUUID().slice(0, 8)}`
      const message = "Unexpected server error. Check server logs for details."
      // The log entry is written first and the effect then fails, so the reference that the client
      // sees has already been logged.
      return Effect.andThen(
        Effect.logError("failed to decode session message", { ref, sessionID, messageID }),
        Effect.fail(new UnknownError({ message, ref }))
      )
    }
  )

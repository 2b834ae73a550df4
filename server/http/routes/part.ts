// Routes that change or delete single parts of a message.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiError, HttpApiGroup, OpenApi } from "effect/http-api"
import { Part } from "#common/records/message.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"

const path = "/session/:sessionID/message/:messageID/part/:partID"
/**
 * A struct schema and not a plain object of fields, because `requirePart` derives the type of its
 * argument from it.
 */
const params = Schema.Struct({ sessionID: Schema.String, messageID: Schema.String, partID: Schema.String })
const query = WorkspaceRoutingQuery

export const PartGroup = HttpApiGroup.make("part")
  .add(
    HttpApiEndpoint.delete("delete", path, { params, query, success: Schema.Boolean }).annotateMerge(
      operation("part.delete", "Delete part", "Delete a part from a message.")
    ),
    HttpApiEndpoint.patch("update", path, {
      params,
      query,
      payload: Part,
      success: Part,
      error: HttpApiError.BadRequestNoContent
    }).annotateMerge(operation("part.update", "Update part", "Update a part in a message."))
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "session" }))

/**
 * Both handlers call `requirePart` before they write, so an unknown part ends in an error instead
 * of an apparent success.
 */
export const PartHandlers = HttpApiBuilder.group(api.add(PartGroup), "part", (handlers) =>
  handlers.handleAll({
    delete: Effect.fn("SessionHttpApi.deletePart")(function* ({ params }) {
      yield* requirePart(params)
      // The ids from the path are passed on together, just as they were checked.
      yield* Session.use((sessions) => sessions.removePart(params))
      return true
    }),
    update: Effect.fn("SessionHttpApi.updatePart")(function* ({ params, payload: part }) {
      // The store is given only the body, so its three ids must agree with the path. Otherwise a
      // request for part `p1` whose body says `p2` would change `p2`. It gets status 400 instead,
      // before anything is looked up.
      if (part.id !== params.partID || part.messageID !== params.messageID || part.sessionID !== params.sessionID) {
        return yield* new HttpApiError.BadRequest({})
      }
      // After the comparison the ids of the path are also those of the body, so this check covers
      // the very part that is written. It also keeps an update from creating a part.
      yield* requirePart(params)
      return yield* Session.use((sessions) => sessions.updatePart(part))
    })
  })
)

/** Fails if the part doesn't exist. The store would silently ignore that. */
const requirePart = Effect.fnUntraced(function* ({ sessionID, messageID, partID }: typeof params.Type) {
  // Reads the message with its parts, and looks for the part there. A part that exists in another
  // message therefore counts as missing.
  const { parts } = yield* MessageV2.use((messages) => messages.get({ sessionID, messageID }))
  if (!parts.some(({ id }) => id === partID)) yield* new NotFoundError({ message: `Part not found: ${partID}` })
})

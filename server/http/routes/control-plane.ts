// The route that moves conversations between the directories of a project.

import { Context, Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { NamedError } from "#common/records/named-error.ts"
import { errorWithStatus, notFound } from "#server/http/error.ts"
import { api, operation } from "#server/http/route.ts"
import { sessionNotFound } from "#server/runtime/error/not-found.ts"
import { LocationServiceMap } from "#server/runtime/location.ts"
import type { MoveSessionError } from "#server/session/v2/move.ts"

const text = Schema.String

class MoveSessionFailedError extends NamedError.create("MoveSessionError", { message: text }) {}

export const ControlPlaneGroup = HttpApiGroup.make("controlPlane")
  .add(
    HttpApiEndpoint.post("moveSession", "/experimental/control-plane/move-session", {
      payload: Schema.Struct({
        sessionID: text,
        destination: Schema.Struct({ directory: text }).annotate({ identifier: "MoveSession.Destination" }),
        moveChanges: Schema.optionalKey(Schema.Boolean)
      }).annotate({ identifier: "MoveSession.Input" }),
      error: [notFound, errorWithStatus(MoveSessionFailedError, 400)]
    }).annotateMerge(
      operation(
        "experimental.controlPlane.moveSession",
        "Move session",
        "Move a session to another project directory, optionally transferring local changes."
      )
    )
  )
  .annotateMerge(OpenApi.annotations({ title: "controlPlane" }))

export const ControlPlaneHandlers = HttpApiBuilder.group(api.add(ControlPlaneGroup), "controlPlane", (handlers) =>
  handlers.handleAll({
    moveSession: Effect.fn("ControlPlaneHttpApi.moveSession")(function* ({ payload }) {
      const { ControlPlaneMoveSession } = yield* Effect.promise(() => import("#server/session/v2/move.ts"))
      const { moveSession } = Context.getUnsafe(
        yield* LocationServiceMap.use(({ shared }) => shared),
        ControlPlaneMoveSession
      )
      yield* Effect.mapError(moveSession(payload), toHttpError)
    })
  })
)

function toHttpError(error: MoveSessionError) {
  switch (error._tag) {
    case "Session.NotFoundError":
      return sessionNotFound(error.sessionID)
    case "MoveSession.DestinationProjectMismatchError":
      return new MoveSessionFailedError({ message: "Destination directory belongs to another project" })
    case "MoveSession.ApplyChangesError":
      return new MoveSessionFailedError({
        message:
          "Unable to apply your changes in the destination directory. The files may conflict with existing changes."
      })
    case "SessionBusyError":
      return new MoveSessionFailedError({ message: "The session is running. Interrupt it first." })
    default:
      return new MoveSessionFailedError({ message: error.message })
  }
}

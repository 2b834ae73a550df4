// Where the routes of sessions run. To read and to rename a conversation needs no folder; what works in one does.

import { Context, Effect, Layer } from "effect"
import { HttpRouter } from "effect/http"
import { HttpApiMiddleware } from "effect/http-api"
import { prefixes } from "#common/identifier.ts"
import { SessionStore } from "#server/history/v2/store.ts"
import { InvalidRequestError } from "#server/http/error.ts"
import { SessionNotFoundError, sessionNotFound } from "#server/http/v2/error.ts"
import { type LocationServices, type SharedServices, withServices } from "#server/http/v2/location.ts"
import { LocationServiceMap } from "#server/runtime/location.ts"

/** Runs a route with the services that all locations share. */
export class SharedMiddleware extends HttpApiMiddleware.Service<SharedMiddleware, { provides: SharedServices }>()(
  "@kestrune/HttpApiShared"
) {
  static readonly layer = Layer.effect(
    SharedMiddleware,
    Effect.map(
      LocationServiceMap,
      ({ shared }) =>
        (route) =>
          Effect.flatMap(shared, (context) => Effect.provideContext(route, withServices(context)))
    )
  )
}

/** Runs a route in the location of the session that its path names. */
export class SessionLocationMiddleware extends HttpApiMiddleware.Service<
  SessionLocationMiddleware,
  { provides: LocationServices }
>()("@kestrune/HttpApiSessionLocation", { error: [InvalidRequestError, SessionNotFoundError] }) {
  static readonly layer = Layer.effect(
    SessionLocationMiddleware,
    Effect.map(LocationServiceMap, ({ shared, runtime }) =>
      Effect.fnUntraced(function* (route) {
        const { sessionID = "" } = yield* HttpRouter.params
        if (!sessionID.startsWith(prefixes.session)) {
          return yield* new InvalidRequestError({ message: "Invalid session ID", field: "sessionID" })
        }
        const session = yield* Context.getUnsafe(yield* shared, SessionStore).get(sessionID)
        if (session === undefined) return yield* sessionNotFound(sessionID)
        return yield* Effect.provideContext(route, withServices(yield* runtime(session.location)))
      })
    )
  )
}

// Middleware for routes of sessions. Reading and renaming a conversation needs no folder; other operations run in its
// location.

import { Context, Effect, Layer } from "effect"
import { HttpRouter, type HttpServerResponse } from "effect/http"
import { HttpApiMiddleware } from "effect/http-api"
import { prefixes } from "#common/identifier.ts"
import { SessionStore } from "#server/history/v2/store.ts"
import { InvalidRequestError } from "#server/http/error.ts"
import { sessionNotFound, SessionNotFoundError } from "#server/http/v2/error.ts"
import { type LocationServices, type SharedServices, withServices } from "#server/http/v2/location.ts"
import { makeForward } from "#server/http/workspace/forward.ts"
import { requestedLocation } from "#server/http/workspace/routing.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { Flag } from "#server/runtime/flag.ts"
import { LocationServiceMap } from "#server/runtime/location.ts"

/**
 * Runs a route on this server, or forwards it if its session or the workspace of a new session is on another one. This
 * server has a copy of sessions that have moved there.
 */
const makeRouting = Effect.gen(function* () {
  const { shared } = yield* LocationServiceMap
  const workspaces = yield* WorkspaceService
  const forward = yield* makeForward
  return Effect.fnUntraced(function* <E, R>(
    endpoint: { readonly path: string },
    localRoute: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>
  ) {
    if (Flag.KESTRUNE_WORKSPACE_ID) return yield* localRoute
    const { sessionID } = yield* HttpRouter.params
    const session = sessionID && (yield* Context.getUnsafe(yield* shared, SessionStore).get(sessionID))
    const workspaceID = session ? session.location.workspaceID : (yield* requestedLocation).workspace
    const workspace = workspaceID && (yield* workspaces.get(workspaceID))
    const forwarded = workspace && (yield* forward(workspace, endpoint))
    return forwarded && "answer" in forwarded ? forwarded.answer : yield* localRoute
  })
})

/** Runs a route with the services that all locations share. */
export class SharedMiddleware extends HttpApiMiddleware.Service<SharedMiddleware, { provides: SharedServices }>()(
  "@kestrune/HttpApiShared"
) {
  static readonly layer = Layer.effect(
    SharedMiddleware,
    Effect.gen(function* () {
      const { shared } = yield* LocationServiceMap
      const routeOrForward = yield* makeRouting
      return (route, { endpoint }) =>
        routeOrForward(
          endpoint,
          Effect.flatMap(shared, (context) => Effect.provideContext(route, withServices(context)))
        )
    })
  )
}

/** Runs a route in the location of the session in its path. */
export class SessionLocationMiddleware extends HttpApiMiddleware.Service<
  SessionLocationMiddleware,
  { provides: LocationServices }
>()("@kestrune/HttpApiSessionLocation", { error: [InvalidRequestError, SessionNotFoundError] }) {
  static readonly layer = Layer.effect(
    SessionLocationMiddleware,
    Effect.gen(function* () {
      const { shared, runtime } = yield* LocationServiceMap
      const routeOrForward = yield* makeRouting
      const run = Effect.fnUntraced(function* (route: Parameters<SessionLocationMiddleware["Service"]>[0]) {
        const { sessionID = "" } = yield* HttpRouter.params
        if (!sessionID.startsWith(prefixes.session)) {
          return yield* new InvalidRequestError({ message: "Invalid session ID", field: "sessionID" })
        }
        const session = yield* Context.getUnsafe(yield* shared, SessionStore).get(sessionID)
        if (session === undefined) return yield* sessionNotFound(sessionID)
        return yield* Effect.provideContext(route, withServices(yield* runtime(session.location)))
      })
      return (route, { endpoint }) => routeOrForward(endpoint, run(route))
    })
  )
}

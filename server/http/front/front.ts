// The steps before and after the routes: access checks, compression, errors and CORS.

import { Context, Effect } from "effect"
import { HttpRouter, HttpServerError, HttpServerRequest, type HttpServerResponse } from "effect/http"
import type { HttpApiEndpoint } from "effect/http-api"
import { answerFailure } from "#server/http/error.ts"
import { type Access, isPublicWebPath } from "#server/http/front/access.ts"
import { compress } from "#server/http/front/compression.ts"
import { preflightAnswer, withCorsHeaders } from "#server/http/front/cors.ts"
import type { UiRoute } from "#server/http/front/pages.ts"
import { PtyConnectAuthorization, requestTicket } from "#server/http/front/ticket.ts"

type Router<E, R> = Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>

/** Handles a request from the network. */
export const handleNetworkRequest = <E, R>(router: Router<E, R>, access: Access["Service"], uiRoute: UiRoute) =>
  Effect.flatMap(HttpServerRequest.HttpServerRequest, (request) => {
    const preflight = preflightAnswer(request, access)
    const work =
      preflight !== undefined
        ? Effect.succeed(preflight)
        : router.pipe(
            // Unknown paths are refused like others, so that a client without credentials can't find out which paths
            // exist.
            Effect.catchIf(isRouteNotFound, () => {
              const check = isPublicWebPath(request) ? Effect.undefined : access.checkRequest(request)
              return Effect.flatMap(check, (refusal) =>
                refusal === undefined ? uiRoute(request) : Effect.succeed(refusal)
              )
            }),
            Effect.flatMap((response) => compress(response, request)),
            Effect.catchCause(answerFailure)
          )
    return Effect.map(work, (response) => withCorsHeaders(response, request, access))
  })

/**
 * Handles a request of code inside the process. It skips the access checks, since such code could do anything anyway.
 */
export const handleInternalRequest = <E, R>(router: Router<E, R>) =>
  router.pipe(Effect.provideService(IsOwnRequest, true), Effect.catchCause(answerFailure))

const IsOwnRequest = Context.Reference<boolean>("@kestrune/http/IsOwnRequest", { defaultValue: () => false })

export const isRouteNotFound = (error: unknown) =>
  HttpServerError.isHttpServerError(error) && error.reason._tag === "RouteNotFound"

export type DeclaredEndpoint = Pick<HttpApiEndpoint.Top, "method" | "path" | "middlewares" | "payload">

/** Checks access before every route, so that no route can forget it. */
export function accessCheckLayer(declared: readonly DeclaredEndpoint[], access: Access["Service"]) {
  const endpoints = new Map(declared.map((endpoint) => [`${endpoint.method} ${endpoint.path}`, endpoint]))

  const checkAccess = Effect.gen(function* () {
    if (yield* IsOwnRequest) return undefined
    const request = yield* HttpServerRequest.HttpServerRequest
    const { route } = yield* HttpRouter.RouteContext
    const endpoint = endpoints.get(`${route.method} ${route.path}`)

    const takesTicket = endpoint?.middlewares.has(PtyConnectAuthorization) === true
    const hasTicket = takesTicket && (yield* requestTicket) !== undefined
    const refusal = yield* access.checkRequest(request, { hasTicket })
    // The body is read before any other asynchronous step, since it is lost if the client disconnects.
    if (refusal === undefined && endpoint?.payload.size) yield* Effect.orDie(request.arrayBuffer)
    return refusal
  })

  return HttpRouter.middleware((handler) =>
    Effect.flatMap(checkAccess, (refusal) => (refusal === undefined ? handler : Effect.succeed(refusal)))
  ).layer
}

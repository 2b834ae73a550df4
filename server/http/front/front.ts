// What every request passes before its route, and every answer after it.

import { Effect } from "effect"
import { HttpServerRequest, type HttpServerResponse } from "effect/http"
import { answerFailure } from "#server/http/error.ts"
import { type AccessOptions, makeAccess } from "#server/http/front/access.ts"
import { compress } from "#server/http/front/compression.ts"
import { preflightAnswer, withCorsHeaders } from "#server/http/front/cors.ts"

export const withFront = <E, R>(
  routes: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>,
  options: AccessOptions
) => {
  const refuse = makeAccess(options)
  return Effect.flatMap(HttpServerRequest.HttpServerRequest, (request) => {
    const early = preflightAnswer(request, options) ?? refuse(request)
    const answer =
      early !== undefined
        ? Effect.succeed(early)
        : received(request).pipe(
            Effect.andThen(routes),
            Effect.flatMap((answer) => compress(answer, request)),
            Effect.catchCause(answerFailure)
          )
    return Effect.map(answer, (answer) => withCorsHeaders(answer, request, options))
  })
}

/** The body is read before anything is waited for: what a client has sent is lost when it hangs up meanwhile. */
const received = (request: HttpServerRequest.HttpServerRequest) =>
  "content-length" in request.headers || "transfer-encoding" in request.headers ? request.arrayBuffer : Effect.void

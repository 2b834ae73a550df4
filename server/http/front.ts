// What every request passes before its route, and every answer after it.

import { Effect } from "effect"
import { HttpServerRequest, type HttpServerResponse } from "effect/http"
import { type AccessOptions, makeAccess } from "#server/http/access.ts"
import { compress } from "#server/http/compression.ts"
import { preflightAnswer, withCorsHeaders } from "#server/http/cors.ts"
import { answerFailure } from "#server/http/error.ts"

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
        : routes.pipe(
            Effect.catchCause(answerFailure),
            Effect.flatMap((answer) => compress(answer, request))
          )
    return Effect.map(answer, (answer) => withCorsHeaders(answer, request, options))
  })
}

// Keeps the response to a long request alive until its result is there.

import { Effect, Option, Stream } from "effect"
import { HttpServerResponse } from "effect/http"

/** Many clients give up after five minutes without data, among them Node's fetch. */
const maxSilence = "4 minutes"

/**
 * Waits for the response to a request. After some minutes it sends the headers, and from then on spaces, which may stand
 * before any JSON. A failure after that can only break the connection, since the status was already sent.
 *
 * `response` may run more than once, so it has to wait for work that was started before.
 */
export const keepAlive = Effect.fnUntraced(function* <E, R>(
  response: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>
) {
  const finished = yield* Effect.timeoutOption(response, maxSilence)
  if (Option.isSome(finished)) return finished.value

  const spaces = Stream.map(Stream.tick(maxSilence), () => new TextEncoder().encode(" "))
  const result = Stream.fromEffect(Effect.flatMap(response, bodyOf))
  const body = Stream.merge(spaces, result, { haltStrategy: "right" })
  return HttpServerResponse.stream(Stream.provideContext(body, yield* Effect.context<R>()), {
    contentType: "application/json"
  })
}, Effect.interruptible)

const bodyOf = ({ status, body }: HttpServerResponse.HttpServerResponse) =>
  status === 200 && body._tag === "Uint8Array"
    ? Effect.succeed(body.body)
    : Effect.fail(new Error(`the request has failed with status ${status}, after its response had begun`))

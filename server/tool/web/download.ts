// One request of a web tool, with a bound on its answer.

import { Effect, Schema, Stream } from "effect"
import { errorMessage, innermost } from "#server/runtime/error/text.ts"
import { send } from "#server/runtime/send.ts"

export const MAX_RESPONSE_SIZE = 5 * 1024 * 1024

/** Says to the model why there is no answer. */
export class WebError extends Schema.TaggedError<WebError>()("WebError", { message: Schema.String }) {}

/** The answer's head. The connection ends with the scope, whether or not the body was read. */
export const request = Effect.fnUntraced(function* (url: string, init: RequestInit) {
  const signal = yield* Effect.abortSignal
  return yield* Effect.tryPromise({ try: () => send(url, { ...init, signal }), catch: networkError })
})

/** The body of an answer that tells of success. */
export const readBody = Effect.fnUntraced(function* ({ ok, status, statusText, headers, body }: Response) {
  if (!ok) return yield* new WebError({ message: `Request failed with status ${status} ${statusText}`.trim() })
  if (Number.parseInt(headers.get("content-length") ?? "", 10) > MAX_RESPONSE_SIZE) return yield* tooLarge()
  if (body === null) return Buffer.alloc(0)

  const chunks: Uint8Array[] = []
  let size = 0
  yield* Stream.runForEach(Stream.fromReadableStream({ evaluate: () => body, onError: networkError }), (chunk) => {
    size += chunk.length
    return size > MAX_RESPONSE_SIZE ? tooLarge() : Effect.sync(() => chunks.push(chunk))
  })
  return Buffer.concat(chunks)
})

/** Bounds a whole exchange: a server that sends slowly or without end can't hold the call. */
export const within =
  (ms: number) =>
  <A, E, R>(exchange: Effect.Effect<A, E, R>) =>
    Effect.timeoutOrElse(Effect.scoped(exchange), {
      duration: ms,
      orElse: () => new WebError({ message: "Request timed out" })
    })

const tooLarge = () => new WebError({ message: "Response too large (exceeds 5MB limit)" })

/** The outer error only says that the request failed. */
const networkError = (error: unknown) =>
  new WebError({ message: `Request failed: ${errorMessage(error instanceof Error ? innermost(error) : error)}` })

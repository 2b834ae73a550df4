// HTTP requests of the web tools, with limits on size and time.

import { Effect, Stream } from "effect"
import { errorMessage, rootCause } from "#server/runtime/error/text.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"
import { ToolCallError } from "#server/tool/call-error.ts"

export const MAX_RESPONSE_SIZE = 5 * 1024 * 1024

/** Returns the response before its body is read. The connection is closed with the scope. */
export const sendRequest = Effect.fnUntraced(function* (
  url: string,
  init: RequestInit,
  send: typeof fetch = fetchWithoutTimeout
) {
  const signal = yield* Effect.abortSignal
  return yield* Effect.tryPromise({ try: () => send(url, { ...init, signal }), catch: networkError })
})

/** Fails unless the status is a success. */
export const checkStatus = ({ ok, status, statusText }: Response) =>
  ok
    ? Effect.void
    : new ToolCallError({ reason: "request", message: `Request failed with status ${status} ${statusText}`.trim() })

export const readBody = Effect.fnUntraced(function* ({ headers, body }: Response) {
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

/** Limits the time of request and response together, so that a slow or endless response can't block the call. */
export const withTimeout =
  (ms: number) =>
  <A, E, R>(exchange: Effect.Effect<A, E, R>) =>
    Effect.timeoutOrElse(Effect.scoped(exchange), {
      duration: ms,
      orElse: () => new ToolCallError({ reason: "timeout", message: "Request timed out" })
    })

const tooLarge = () => new ToolCallError({ reason: "tooLarge", message: "Response too large (exceeds 5MB limit)" })

/** Uses the innermost error, because the outer one only says that the request failed. */
const networkError = (error: unknown) =>
  new ToolCallError({
    reason: "network",
    message: `Request failed: ${errorMessage(error instanceof Error ? rootCause(error) : error)}`
  })

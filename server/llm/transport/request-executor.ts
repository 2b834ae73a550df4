// Sends all HTTP requests to providers, retries them, and turns error responses into typed errors.

import { Context, Effect, Layer } from "effect"
import { errorText, LLMError } from "#server/llm/error.ts"
import { failWithErrorResponse } from "#server/llm/http-failure.ts"
import { maskSecrets, requestDetails } from "#server/llm/secrets.ts"
import { Fetch, type HttpCall } from "#server/llm/transport/call.ts"

export class RequestExecutor extends Context.Service<
  RequestExecutor,
  {
    /** Returns the response if its status is a success. The signal also aborts reading the body. */
    readonly execute: (call: HttpCall, signal: AbortSignal) => Effect.Effect<Response, LLMError, Fetch>
  }
>()("@kestrune/LLM/RequestExecutor") {
  static readonly layer = Layer.sync(RequestExecutor, () => RequestExecutor.of({ execute }))
}

const firstWaitMs = 500
/** If the provider asks for a longer wait, the request fails at once, and the caller can tell the user. */
const maxWaitMs = 10_000

const execute = Effect.fnUntraced(function* (call: HttpCall, signal: AbortSignal) {
  for (let attempt = 0; attempt < (call.retries ?? 0); attempt++) {
    const sent = yield* Effect.result(send(call, signal))
    if (sent._tag === "Success") return sent.success
    const { reason } = sent.failure
    if (reason._tag !== "RateLimitReason" && reason._tag !== "ProviderInternalReason") return yield* sent.failure
    const waitMs = reason.retryAfterMs ?? Math.min(firstWaitMs * 2 ** attempt, maxWaitMs)
    if (waitMs > maxWaitMs) return yield* sent.failure
    yield* Effect.sleep(waitMs)
  }
  return yield* send(call, signal)
})

const send = Effect.fnUntraced(function* (call: HttpCall, signal: AbortSignal) {
  const { url, headers, body } = call
  const fetch = yield* Fetch
  const response = yield* Effect.tryPromise({
    try: () => fetch(url, { method: "POST", headers, body, signal }),
    catch: (cause) => toTransportError(call, cause)
  })
  if (response.ok) return response
  const head = { status: response.status, headers: Object.fromEntries(response.headers) }
  return yield* failWithErrorResponse(call, head, () => response.text())
})

function toTransportError(call: HttpCall, cause: unknown) {
  const text = cause instanceof Error ? errorText(cause) : ""
  const message = maskSecrets(text, call) || "HTTP transport failed"
  const request = requestDetails(call)
  const isTimeout = cause instanceof Error && cause.name.includes("Timeout")
  const details = isTimeout ? { kind: "Timeout" } : { kind: "TransportError", url: request.url, http: { request } }
  return new LLMError({
    module: "RequestExecutor",
    method: "execute",
    reason: { _tag: "TransportReason", message, ...details },
    // The original error would contain the secrets that were masked in the message.
    cause: text === "" || text === message ? cause : undefined
  })
}

// Calls a model through our own client, which starts faster than the toolkit but supports fewer providers.

import { Effect, Stream } from "effect"
import { asCallError } from "#server/llm/call-error.ts"
import type { LLMClient } from "#server/llm/client.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import type { LLMRequest } from "#server/llm/model.ts"
import { Fetch } from "#server/llm/transport/call.ts"
import type { ModelCall } from "#server/provider/model/call.ts"
import { request } from "#server/provider/native/request.ts"
import { type NativeStatus, type NativeTarget, statusWithFetch } from "#server/provider/native/support.ts"
import { fetchOverride } from "#server/provider/request/http.ts"
import { modelFetch } from "#server/provider/request/model-fetch.ts"
import type { Access } from "#server/provider/sdk/access.ts"

interface NativeCall extends ModelCall, NativeTarget {
  readonly access: Access
  readonly llmClient: LLMClient["Service"]
}

type NativeAnswer =
  | Extract<NativeStatus, { readonly type: "unsupported" }>
  | (Extract<NativeStatus, { readonly type: "supported" }> & { readonly stream: Stream.Stream<LLMEvent, unknown> })

/**
 * Sends the request when the stream is first read, and closes the connection when it ends. Errors are converted to the
 * toolkit's, so that callers handle only one kind.
 */
export function stream(call: NativeCall): NativeAnswer {
  const { provider, llmClient } = call
  const status = statusWithFetch(call, fetchOverride(provider.options))
  if (status.type === "unsupported") return status

  const events = Effect.try({ try: () => requestOf(call, status.apiKey), catch: (error) => error }).pipe(
    Effect.map(llmClient.stream),
    Stream.unwrap,
    Stream.mapError(asCallError),
    Stream.provideService(Fetch, modelFetch(provider.options))
  )
  return { ...status, stream: events }
}

function requestOf(call: NativeCall, apiKey: string): LLMRequest {
  const { access, provider, generation, providerOptions } = call
  const withoutUsage = provider.options["includeUsage"] === false && { openaiCompatible: { includeUsage: false } }
  const llmRequest = request({
    ...call,
    ...access,
    headers: { ...access.headers, ...call.headers },
    ...generation,
    apiKey: apiKey.trim(),
    maxOutputTokens: generation.maxTokens,
    providerOptions: { ...providerOptions, ...withoutUsage }
  })
  return { ...llmRequest, cache: call.isCached ? "auto" : "none" }
}

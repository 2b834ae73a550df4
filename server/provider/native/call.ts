// Calls a model through our own client, which starts faster than the toolkit but supports fewer providers.

import { Effect, Stream } from "effect"
import type { AuthInfo } from "#common/auth.ts"
import type { ProviderInfo, ProviderModel } from "#common/provider.ts"
import { asCallError } from "#server/llm/call-error.ts"
import type { LLMClient } from "#server/llm/client.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import type { LLMRequest } from "#server/llm/model.ts"
import { Fetch } from "#server/llm/transport/call.ts"
import { fetchOverride, limitedFetch } from "#server/provider/http.ts"
import type { ModelCall } from "#server/provider/model/call.ts"
import { request } from "#server/provider/native/request.ts"
import { isServedBy } from "#server/provider/package.ts"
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
    Stream.provideService(Fetch, limitedFetch(provider.options))
  )
  return { ...status, stream: events }
}

function requestOf(call: NativeCall, apiKey: string): LLMRequest {
  const { access, provider, generation, providerOptions } = call
  const withoutUsage = provider.options["includeUsage"] === false && { openaiCompatible: { includeUsage: false } }
  const asked = request({
    ...call,
    ...access,
    headers: { ...access.headers, ...call.headers },
    ...generation,
    apiKey: apiKey.trim(),
    maxOutputTokens: generation.maxTokens,
    providerOptions: { ...providerOptions, ...withoutUsage }
  })
  return { ...asked, cache: call.isCached ? "auto" : "none" }
}

interface NativeTarget {
  readonly model: ProviderModel
  readonly provider: ProviderInfo
  /** The provider's stored credential. */
  readonly auth?: AuthInfo | undefined
}

type NativeStatus =
  | { readonly type: "supported"; readonly apiKey: string; readonly baseURL?: string }
  | { readonly type: "unsupported"; readonly reason: string }

/** `fetch` is the provider's own fetch function. OAuth tokens are supported only if it exists, because it adds them. */
export function statusWithFetch(
  { model, provider, auth }: NativeTarget,
  fetch: typeof globalThis.fetch | undefined
): NativeStatus {
  if (!/^(openai$|anthropic$|kestrune)/.test(model.providerID)) {
    return unsupported("provider is not openai, kestrune, or anthropic")
  }
  if (!isServedBy(model, "openai", "compatible", "anthropic")) {
    return unsupported("provider package is not OpenAI, OpenAI-compatible, or Anthropic")
  }
  if (auth?.type === "oauth" && (provider.id !== "openai" || fetch === undefined)) {
    return unsupported("OAuth auth requires a provider fetch override")
  }
  const { apiKey: named, baseURL } = provider.options
  // "{env:NAME}" becomes an empty string if the variable is not set.
  const apiKey = (typeof named === "string" && named) || provider.key
  if (!apiKey) return unsupported("API key is not configured")
  return { type: "supported", apiKey, ...(typeof baseURL === "string" && { baseURL }) }
}

const unsupported = (reason: string): NativeStatus => ({ type: "unsupported", reason })

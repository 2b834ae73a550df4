// The typed errors of a model call.

import { Data } from "effect"
import type { StringRecord } from "#server/llm/request.ts"

export type Reason = { readonly message: string; readonly http?: HttpContext } & (
  | { readonly _tag: "AuthenticationReason"; readonly kind: "missing" | "invalid" | "insufficient-permissions" }
  /** The request itself is wrong: sending it again would fail in the same way. */
  | { readonly _tag: "InvalidRequestReason"; readonly classification?: "context-overflow" }
  | { readonly _tag: "ContentPolicyReason" }
  | { readonly _tag: "QuotaExceededReason" }
  | { readonly _tag: "RateLimitReason"; readonly retryAfterMs?: number; readonly rateLimit?: HttpRateLimitDetails }
  | { readonly _tag: "ProviderInternalReason"; readonly status: number; readonly retryAfterMs?: number }
  | { readonly _tag: "UnknownProviderReason"; readonly status: number }
  /** The connection failed or was closed before the end of the answer. */
  | { readonly _tag: "TransportReason"; readonly kind?: string; readonly url?: string }
  /** `raw` is the event that could not be parsed. */
  | { readonly _tag: "InvalidProviderOutputReason"; readonly raw?: string }
)

/** The request and the error response, with secrets masked. */
export interface HttpContext {
  readonly request: { readonly method: "POST"; readonly url: string; readonly headers: StringRecord }
  readonly response?: { readonly status: number; readonly headers: StringRecord; readonly body: string }
}

/**
 * Rate limits from the response headers. The keys are the provider's names for what is limited, such as "requests" or
 * "input-tokens".
 */
export interface HttpRateLimitDetails {
  readonly retryAfterMs?: number
  readonly limit?: StringRecord
  readonly remaining?: StringRecord
  readonly reset?: StringRecord
}

export class LLMError extends Data.TaggedError("LLM.Error")<{
  /** The module and operation that failed. */
  readonly module: string
  readonly method: string
  readonly reason: Reason
  readonly cause?: unknown
}> {
  override get message() {
    return this.reason.message
  }
}

/** The request asks for something that the protocol can't express. */
export const invalidRequest = (message: string) =>
  new LLMError({ module: "LLM", method: "compile", reason: { _tag: "InvalidRequestReason", message } })

export const unsupportedContent = (protocol: string, role: string, kinds: readonly string[]) =>
  invalidRequest(`${protocol} ${role} messages only support ${new Intl.ListFormat("en").format(kinds)} content for now`)

/** The provider sent an event that can't be parsed, or that is not allowed at this point. */
export const eventError = (module: string, message: string, raw?: string) =>
  new LLMError({
    module,
    method: "stream",
    reason: { _tag: "InvalidProviderOutputReason", message, ...(raw !== undefined && { raw }) }
  })

/** The connection failed after the answer had begun. */
export const streamError = (module: string, message: string, cause?: unknown) =>
  new LLMError({ module, method: "stream", reason: { _tag: "TransportReason", message }, cause })

/**
 * Whether a provider's error code means that sending the same request again would fail. Decides only where the words
 * don't tell (failure-cause.ts), for errors within an answer, which have no status. Zhipu: 1301 content filter.
 * MiniMax: 1026 and 1027 content filter, 1004 and 2049 invalid key, 1008 and 2056 no balance left, 2013 invalid
 * request. "repetition" is our own, for an answer that Ollama has stopped.
 */
export const isPermanentError = (code: string) =>
  /quota|invalid|not_included|authentication|permission|not_found|too_large|content_filter|inspection/i.test(code) ||
  /\b(1301|1004|1008|1026|1027|2013|2049|2056|repetition)\b/.test(code)

export function errorText(error: unknown): string {
  if (error instanceof Error) return error.message
  const isPrimitive = error === null || (typeof error !== "object" && typeof error !== "function")
  return isPrimitive ? String(error) : "Unknown stream error"
}

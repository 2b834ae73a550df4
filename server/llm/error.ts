// Why a model call failed, in terms that a caller can act on.

import { Data } from "effect"
import type { StringRecord } from "#server/llm/request.ts"

export type Reason = { readonly message: string; readonly http?: HttpContext } & (
  | { readonly _tag: "AuthenticationReason"; readonly kind: "missing" | "invalid" | "insufficient-permissions" }
  /** The same request would fail again. */
  | { readonly _tag: "InvalidRequestReason"; readonly classification?: "context-overflow" }
  | { readonly _tag: "ContentPolicyReason" }
  | { readonly _tag: "QuotaExceededReason" }
  | { readonly _tag: "RateLimitReason"; readonly retryAfterMs?: number; readonly rateLimit?: HttpRateLimitDetails }
  | { readonly _tag: "ProviderInternalReason"; readonly status: number; readonly retryAfterMs?: number }
  | { readonly _tag: "UnknownProviderReason"; readonly status: number }
  /** The exchange broke off, or never began. */
  | { readonly _tag: "TransportReason"; readonly kind?: string; readonly url?: string }
  /** `raw` is what could not be understood. */
  | { readonly _tag: "InvalidProviderOutputReason"; readonly raw?: string }
)

/** What was sent, and what came in place of a stream, without anything secret. */
export interface HttpContext {
  readonly request: { readonly method: "POST"; readonly url: string; readonly headers: StringRecord }
  readonly response?: { readonly status: number; readonly headers: StringRecord; readonly body: string }
}

/** By the name of what is limited ("requests", "input-tokens"), in the provider's own words. */
export interface HttpRateLimitDetails {
  readonly retryAfterMs?: number
  readonly limit?: StringRecord
  readonly remaining?: StringRecord
  readonly reset?: StringRecord
}

export class LLMError extends Data.TaggedError("LLM.Error")<{
  /** What failed, and at doing what. */
  readonly module: string
  readonly method: string
  readonly reason: Reason
  readonly cause?: unknown
}> {
  override get message() {
    return this.reason.message
  }
}

/** The protocol has no words for what is asked. */
export const invalidRequest = (message: string) =>
  new LLMError({ module: "LLM", method: "compile", reason: { _tag: "InvalidRequestReason", message } })

export const unsupportedContent = (protocol: string, role: string, kinds: readonly string[]) =>
  invalidRequest(`${protocol} ${role} messages only support ${new Intl.ListFormat("en").format(kinds)} content for now`)

/** An event that makes no sense, or none where it stands. */
export const eventError = (module: string, message: string, raw?: string) =>
  new LLMError({
    module,
    method: "stream",
    reason: { _tag: "InvalidProviderOutputReason", message, ...(raw !== undefined && { raw }) }
  })

/** The answer had begun, and could not be read to its end. */
export const streamError = (module: string, message: string, cause?: unknown) =>
  new LLMError({ module, method: "stream", reason: { _tag: "TransportReason", message }, cause })

/**
 * Whether a provider's code for a failure means that the same request would fail again. 1301 is Zhipu's censor; MiniMax
 * has 1026 and 1027 for that, 1004 and 2049 for a wrong key, 1008 and 2056 for a used-up account, and 2013 for a request
 * that it doesn't understand.
 */
export const isHopeless = (code: string) =>
  /quota|invalid|not_included|authentication|permission|not_found|too_large|content_filter|inspection/i.test(code) ||
  /\b(1301|1004|1008|1026|1027|2013|2049|2056)\b/.test(code)

export function errorText(error: unknown): string {
  if (error instanceof Error) return error.message
  const isPlain = error === null || (typeof error !== "object" && typeof error !== "function")
  return isPlain ? String(error) : "Unknown stream error"
}

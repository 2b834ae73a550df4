// Why a model call failed, in terms that a caller can act on.

import { Data } from "effect"

export type Reason =
  | { readonly _tag: "AuthenticationReason"; readonly kind: "missing" | "invalid" | "insufficient-permissions" }
  /** The same request would fail again. */
  | { readonly _tag: "InvalidRequestReason"; readonly classification?: "context-overflow" }
  | { readonly _tag: "ContentPolicyReason" }
  | { readonly _tag: "QuotaExceededReason" }
  | { readonly _tag: "RateLimitReason"; readonly retryAfterMs?: number }
  | { readonly _tag: "ProviderInternalReason"; readonly retryAfterMs?: number }
  | { readonly _tag: "UnknownProviderReason" }
  /** The exchange broke off, or never began. */
  | { readonly _tag: "TransportReason" }
  | { readonly _tag: "InvalidProviderOutputReason" }

/** The provider's answer in place of a stream, without anything secret. */
export interface HttpContext {
  readonly url: string
  readonly status: number
  readonly headers: Readonly<Record<string, string>>
  readonly body: string
}

export class LLMError extends Data.TaggedError("LLM.Error")<{
  readonly message: string
  readonly reason: Reason
  readonly http?: HttpContext
  readonly cause?: unknown
}> {}

/** The protocol has no words for what is asked. */
export const invalidRequest = (message: string) => new LLMError({ message, reason: { _tag: "InvalidRequestReason" } })

export const invalidOutput = (message: string, cause?: unknown) =>
  new LLMError({ message, reason: { _tag: "InvalidProviderOutputReason" }, ...(cause !== undefined && { cause }) })

export const transportError = (message: string, cause?: unknown) =>
  new LLMError({ message, reason: { _tag: "TransportReason" }, ...(cause !== undefined && { cause }) })

/** Whether a provider's code for a failure means that the same request would fail again. */
export const isHopeless = (code: string) =>
  /quota|invalid|not_included|authentication|permission|not_found|too_large/i.test(code)

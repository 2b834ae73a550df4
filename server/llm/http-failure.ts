// What a provider's refusal means. The status says half of it, the words say the rest.

import { STATUS_CODES } from "node:http"
import { isRecord } from "#common/json.ts"
import { isContextOverflow } from "#server/llm/context-overflow.ts"
import { LLMError, type Reason } from "#server/llm/error.ts"
import { maskSecrets } from "#server/llm/secret-text.ts"
import { withoutSecrets } from "#server/llm/sensitive-name.ts"
import { type HttpCall } from "#server/llm/transport/transport.ts"

export interface Refusal {
  readonly status: number
  /** Names are in lower case. */
  readonly headers: Readonly<Record<string, string>>
  readonly body: string
}

export const refusalError = (call: HttpCall, refusal: Refusal) => {
  const body = maskSecrets(refusal.body, call)
  const { origin, pathname } = new URL(call.url)
  return new LLMError({
    message: saidIn(body) ?? STATUS_CODES[refusal.status] ?? `Status ${refusal.status}`,
    reason: statusReason(refusal),
    http: { url: origin + pathname, status: refusal.status, headers: withoutSecrets(refusal.headers), body }
  })
}

export const statusReason = ({ status, headers, body }: Refusal): Reason => {
  if (/content[-_\s]?policy|content_filter|safety/i.test(body)) return { _tag: "ContentPolicyReason" }
  if (status === 401) return { _tag: "AuthenticationReason", kind: "invalid" }
  if (status === 403) return { _tag: "AuthenticationReason", kind: "insufficient-permissions" }
  if (status === 429 && /insufficient[-_\s]?quota|quota[-_\s]?exceeded/i.test(body)) {
    return { _tag: "QuotaExceededReason" }
  }
  const wait = retryAfterMs(headers)
  const hint = wait !== undefined && { retryAfterMs: wait }
  if (status === 429) return { _tag: "RateLimitReason", ...hint }
  if ([400, 404, 409, 413, 422].includes(status)) {
    const isOverflow = status === 413 || isContextOverflow(body)
    return { _tag: "InvalidRequestReason", ...(isOverflow && { classification: "context-overflow" }) }
  }
  return status === 408 || status >= 500
    ? { _tag: "ProviderInternalReason", ...hint }
    : { _tag: "UnknownProviderReason" }
}

/** How long the provider asks to wait; nothing when it doesn't say, or says nonsense. */
export const retryAfterMs = (headers: Readonly<Record<string, string>>, now = Date.now()): number | undefined => {
  const { "retry-after-ms": milliseconds, "retry-after": after = "" } = headers
  const waits = [
    Number(milliseconds ?? Number.NaN),
    after === "" ? Number.NaN : Number(after) * 1000,
    Date.parse(after) - now
  ]
  const wait = waits.find(Number.isFinite)
  return wait === undefined ? undefined : Math.max(wait, 0)
}

/** The provider's own words, wherever it puts them. */
const saidIn = (body: string): string | undefined => {
  try {
    const told: unknown = JSON.parse(body)
    const { error, message, Message } = isRecord(told) ? told : {}
    const words = [isRecord(error) ? error["message"] : error, message, Message]
    return words.find((text): text is string => typeof text === "string" && text !== "")
  } catch {
    return undefined
  }
}

// Whether a failed answer is worth another attempt, and when. A provider may be away for minutes.

import { Cause, Duration, Effect, Schedule } from "effect"
import { APIError, ContextOverflowError, type StoredError } from "#common/message.ts"
import type { SessionStatus } from "#common/session.ts"

const maxRetries = 8
const firstWaitMs = 2_000
/** Without a word from the provider, waiting longer gains nothing. */
const longestWaitUntoldMs = 30_000
const longestWaitMs = 120_000

interface PolicyInput {
  /** Nothing for a failure that isn't the provider's. */
  readonly parse: (failure: unknown) => StoredError | undefined
  /** Hears of every wait before it begins; without it the waiting is nobody's business. */
  readonly set?: (status: Extract<SessionStatus, { readonly type: "retry" }>) => Effect.Effect<void>
  readonly retries?: number
}

export const policy = ({ parse, set = () => Effect.void, retries = maxRetries }: PolicyInput) =>
  Schedule.fromStepWithMetadata(
    Effect.succeed(({ input, attempt, now }: Schedule.InputMetadata<unknown>) => {
      const error = parse(input)
      const decision = error && retryable(error)
      if (error === undefined || decision === undefined || attempt > retries) return Cause.done(attempt)
      const waitMs = delay(attempt, error)
      const wait: [number, Duration.Duration] = [attempt, Duration.millis(waitMs)]
      return Effect.as(set({ type: "retry", attempt, message: decision.message, next: now + waitMs }), wait)
    })
  )

/** Our own gateway may have charged a call that failed, so only the user asks again. */
export const mayRepeat = ({ providerID }: { readonly providerID: string }) => providerID !== "quorvel"

/** Phrases with which providers ask to come back, whatever the status says. */
const passing =
  /rate.?limit|too many requests|overloaded|at capacity|temporarily|try again later|timed? ?out|server_error|socket hang up|fetch failed|terminated|繁忙|稍[后候]再?[重试]|请求过(多|于频繁)/i
/** A used-up account looks like a rate limit. */
const unpaid = /insufficient.?(quota|balance)|exceeded_current_quota|credit balance|余额不足|欠费/i

/** What to tell the user while waiting; nothing when another attempt would fail as well. */
export function retryable(error: StoredError): { readonly message: string } | undefined {
  if (ContextOverflowError.isInstance(error) || !("message" in error.data)) return undefined
  const { message } = error.data
  if (APIError.isInstance(error)) {
    const { isRetryable, statusCode = 0, responseBody = "", metadata } = error.data
    if (metadata?.["code"] === "ProviderSettingError") return undefined
    const told = `${message}\n${responseBody}`
    if (unpaid.test(told) || !(isRetryable || statusCode >= 500 || passing.test(told))) return undefined
    return { message: message.includes("Overloaded") ? "Provider is overloaded" : message }
  }
  if (/too_many_requests/i.test(message)) return { message: "Too Many Requests" }
  if (/exhausted|unavailable/i.test(message)) return { message: "Provider is overloaded" }
  return passing.test(message) ? { message } : undefined
}

/** In milliseconds. */
export function delay(attempt: number, error: StoredError, random = Math.random()): number {
  const headers = APIError.isInstance(error) ? error.data.responseHeaders : undefined
  const backOff = firstWaitMs * 2 ** (attempt - 1) * (1 + random / 4)
  const wait = headers === undefined ? Math.min(backOff, longestWaitUntoldMs) : (toldWait(headers) ?? backOff)
  return Math.min(Math.ceil(wait), longestWaitMs)
}

/** What the provider asks for. A date that is past says nothing. */
const toldWait = ({
  "retry-after-ms": milliseconds = "",
  "retry-after": after = ""
}: Readonly<Record<string, string>>) =>
  [Number.parseFloat(milliseconds), Number.parseFloat(after) * 1000, Date.parse(after) - Date.now()].find(
    (wait) => wait >= 0
  )

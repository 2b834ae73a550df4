// Turns every failure of a model call into the toolkit's `APICallError`, whose `isRetryable` says whether to try again.

import { AISDKError, APICallError, TypeValidationError } from "@ai-sdk/provider"
import { isRecord } from "#common/json.ts"
import { isPermanentError, LLMError } from "#server/llm/error.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { failureIn } from "#server/llm/protocol/wire.ts"

const callError = (message: string, details?: Partial<ConstructorParameters<typeof APICallError>[0]>) =>
  new APICallError({ message, url: "", requestBodyValues: undefined, isRetryable: true, ...details })

/** A failure that another attempt may not meet, in words that tell the user what to check. */
export const temporaryError = (message: string, cause: unknown) => callError(message, { cause })

export const incompleteAnswerError = (cause?: unknown) => callError("The answer arrived incomplete", { cause })

export const finishedWithError = (reason = "error") => callError(`The provider ended the answer in an error: ${reason}`)

/** Marks the errors of an address at which something other than the provider answers. */
const elsewhere = { isElsewhere: true }
const elsewhereError = (message: string, url: string) =>
  callError(message, { url, data: elsewhere, isRetryable: false })

export const leadsElsewhere = (failure: unknown) => APICallError.isInstance(failure) && failure.data === elsewhere

/** A web page in place of an answer is mostly that of a wrong base URL, or the sign-in page of a network. */
export const webPageError = (url: string) =>
  elsewhereError("The provider's address leads to a web page. Check its baseURL.", url)

/** Redirects to another host are not followed: that host would receive the key and the conversation. */
export const redirectError = (url: string, host: string) =>
  elsewhereError(`The provider's address leads on to ${host}. Check its baseURL.`, url)

/** Some gateways refuse a request with status 200 and an error text of their own. */
export const unexpectedResponseError = (url: string, responseBody: string) =>
  callError(`The provider sent this in place of an answer: ${responseBody.slice(0, 300)}`, {
    url,
    responseBody,
    isRetryable: false
  })

export const timeoutError = (limitMs: number) => callError(`The answer was not complete within ${limitMs} ms`)

/**
 * Converts an error of an answer's stream into an `APICallError`. Returns errors that have nothing to do with the call
 * unchanged.
 */
export function asCallError(error: unknown): unknown {
  if (error instanceof LLMError) return fromLLMError(error)
  // Status 200 with an error: the cause says what failed while the answer was read.
  if (APICallError.isInstance(error)) return error.statusCode === 200 && error.cause ? asCallError(error.cause) : error
  if (AISDKError.isInstance(error)) {
    // Some packages report a failure within the answer as a type error; its value holds the provider's own error.
    const reportedValue = TypeValidationError.isInstance(error) && isRecord(error.value) ? error.value : {}
    const failure = failureIn(isRecord(reportedValue["response"]) ? reportedValue["response"] : reportedValue)
    if (failure !== undefined) return fromStreamError({ error: failure })
    const isCutShort = error.name === "AI_JSONParseError"
    return isCutShort || error.message.endsWith("without a finish reason.") ? incompleteAnswerError() : error
  }
  const code = networkCode(error)
  if (code !== undefined) return callError(`The connection to the provider broke off (${code})`, { cause: error })
  return error instanceof Error ? fromPackageError(error) : error
}

/** Some packages have error classes of their own, with a status, or with the `APICallError` as their cause. */
function fromPackageError(error: Error & { readonly statusCode?: unknown }) {
  const { message, statusCode, cause } = error
  if (APICallError.isInstance(cause)) return callError(message, { ...cause, message })
  const isRefusal = typeof statusCode === "number" && statusCode >= 400 && statusCode < 600
  return isRefusal ? callError(message, { statusCode, isRetryable: isTemporaryStatus(statusCode), cause }) : error
}

function fromLLMError(error: LLMError) {
  const { message, reason, cause } = error
  if (reason.http?.response !== undefined) {
    const { url } = reason.http.request
    const { status: statusCode, headers, body: responseBody } = reason.http.response
    const wait = "retryAfterMs" in reason && { "retry-after-ms": `${reason.retryAfterMs}` }
    const responseHeaders = { ...headers, ...wait }
    const isRetryable = isTemporaryStatus(statusCode)
    return callError(message, { url, statusCode, responseHeaders, responseBody, isRetryable })
  }
  if (reason._tag === "TransportReason" && cause !== undefined) return asCallError(cause)
  // The answer could not be parsed. Another attempt may succeed.
  if (reason._tag === "InvalidProviderOutputReason") return incompleteAnswerError(error)
  return callError(message, { isRetryable: reason._tag === "TransportReason", cause })
}

/** Converts a failure that the provider reported within its answer. */
export function fromProviderError(event: Extract<LLMEvent, { readonly type: "provider-error" }>) {
  const { message, classification, retryable = false } = event
  const code = classification === "context-overflow" ? "context_length_exceeded" : undefined
  return callError(message, { isRetryable: retryable, responseBody: JSON.stringify({ error: { message, code } }) })
}

/**
 * Converts what a toolkit package emits as an error within the stream: an `Error`, or the provider's own error object.
 */
export function fromStreamError(reported: unknown) {
  if (reported instanceof Error) return asCallError(reported)
  const outer = isRecord(reported) ? reported : { message: reported }
  const inner = [isRecord(outer["response"]) && outer["response"]["error"], outer["error"]].find(isRecord)
  const { message, type, code, status, statusCode: declaredStatus } = { ...outer, ...inner }
  const statusCode = [declaredStatus, status, code].map(Number).find((number) => number >= 400 && number < 600)
  return callError(typeof message === "string" ? message : JSON.stringify(reported), {
    ...(statusCode !== undefined && { statusCode }),
    isRetryable: statusCode === undefined ? !isPermanentError(`${type} ${code}`) : isTemporaryStatus(statusCode),
    responseBody: JSON.stringify({ error: { message, type, code } })
  })
}

const isTemporaryStatus = (status: number) => status >= 500 || [408, 409, 429].includes(status)

const networkCodes = /^(UND_ERR_.*|ECONN.*|EPIPE|ETIMEDOUT|ENET.*|EHOST.*|EAI_AGAIN|HTTPParserError)$/

function networkCode(error: unknown): string | undefined {
  if (!isRecord(error)) return undefined
  // undici gives no code if the connection would have been closed after the answer.
  const code = error["code"] ?? error["name"]
  return typeof code === "string" && networkCodes.test(code) ? code : networkCode(error["cause"])
}

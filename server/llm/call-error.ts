// An answer can fail after it has begun. The toolkit's call error is the one form that says whether to try again.

import { AISDKError, APICallError } from "@ai-sdk/provider"
import { isRecord } from "#common/json.ts"

const callError = (message: string, details?: Partial<ConstructorParameters<typeof APICallError>[0]>) =>
  new APICallError({ message, url: "", requestBodyValues: undefined, isRetryable: true, ...details })

export const brokenOff = () => callError("The answer arrived incomplete")

export const endedInError = (reason = "error") => callError(`The provider ended the answer in an error: ${reason}`)

/** The usual sign of a wrong address. */
export const webPage = (url: string) =>
  callError("The provider's address leads to a web page. Check its baseURL.", { url, isRetryable: false })

export const tookTooLong = (limitMs: number) => callError(`The answer was not complete within ${limitMs} ms`)

/** What a stream failed with, made a call error where it is one in substance. */
export const asCallError = (error: unknown): unknown => {
  // A request that went well, and yet failed: what is inside tells why.
  if (APICallError.isInstance(error)) return error.statusCode === 200 && error.cause ? asCallError(error.cause) : error
  if (AISDKError.isInstance(error)) {
    if (error.name === "AI_StreamProviderError") return providerError(error)
    const isCutShort = /^AI_(NoOutputGenerated|JSONParse)Error$/.test(error.name)
    return isCutShort || error.message.endsWith("without a finish reason.") ? brokenOff() : error
  }
  const code = networkCode(error)
  return code === undefined ? error : callError(`The connection to the provider broke off (${code})`, { cause: error })
}

/** An error that the provider sent in place of more text. */
const providerError = (
  error: AISDKError & Partial<Record<"type" | "code" | "statusCode" | "isRetryable", unknown>>
) => {
  const { message, type, code, statusCode } = error
  const isHopeless = /quota|invalid|not_included|authentication|permission|not_found|too_large/.test(`${type} ${code}`)
  return callError(message, {
    ...(typeof statusCode === "number" && { statusCode }),
    isRetryable: typeof statusCode === "number" ? error.isRetryable === true : !isHopeless,
    responseBody: JSON.stringify({ error: { message, type, code } })
  })
}

const networkCodes = /^(UND_ERR_.*|ECONN.*|EPIPE|ETIMEDOUT|ENET.*|EHOST.*|EAI_AGAIN)$/

const networkCode = (error: unknown): string | undefined => {
  if (!isRecord(error)) return undefined
  const code = error["code"]
  return typeof code === "string" && networkCodes.test(code) ? code : networkCode(error["cause"])
}

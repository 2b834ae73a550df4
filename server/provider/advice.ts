// What to tell the user of a failure that comes from her settings: the provider, and the setting to look at.

import { APICallError, LoadAPIKeyError } from "@ai-sdk/provider"
import { isRecord } from "#common/json.ts"
import type { ProviderInfo } from "#common/provider.ts"
import { isSensitiveName } from "#server/llm/sensitive-name.ts"
import { SettingError } from "#server/provider/error.ts"
import { fetchOverride } from "#server/provider/http.ts"
import type { Access } from "#server/provider/sdk/access.ts"

/** How a model is called. */
export interface Connection {
  readonly provider: ProviderInfo
  readonly access: Access
  /** The provider's loader has found another way in than a key. */
  readonly isSigned: boolean
  /** By the name of an option, the variable of an "{env:NAME}" in it that is not set. */
  readonly unset: (setting: string) => string | undefined
}

/** A fault that is seen before any request. */
export const slipError = (
  { provider, unset }: Connection,
  { setting, fault }: { readonly setting: string; readonly fault: string }
) =>
  new SettingError({
    providerID: provider.id,
    message: `"options.${setting}" of the provider "${provider.id}" ${fault}${because(unset(setting))}.`
  })

/**
 * The same failure, with advice where there is any. A provider that has answered before is away for a while; one that
 * never has is at another address, and waiting for it would only keep that from the user.
 */
export function advised(failure: unknown, connection: Connection, hasAnswered: boolean): unknown {
  const { provider, access, isSigned, unset } = connection
  const { id: providerID } = provider
  const address = URL.parse(access.baseURL ?? "")
  const at = address === null ? "" : ` at ${address.origin}${address.pathname}`

  const code = hasAnswered ? undefined : connectFailure(failure)
  if (code !== undefined) {
    const message = `The provider "${providerID}" cannot be reached${at} (${code}). Check its "options.baseURL" and the network.`
    return new SettingError({ providerID, message })
  }
  if (fetchOverride(provider.options) !== undefined) return failure

  const noKey = `The provider "${providerID}" has no key${because(unset("apiKey"))}. Connect it, or set "options.apiKey".`
  if (LoadAPIKeyError.isInstance(failure)) return new LoadAPIKeyError({ message: noKey })
  if (!APICallError.isInstance(failure)) return failure
  const advise = (message: string) => new SettingError({ providerID, message, cause: failure })
  const { statusCode, isRetryable, url } = failure
  const hasOtherProof = isSigned || Object.keys(access.headers).some(isSensitiveName)
  const isAnonymous = !access.apiKey && (!hasOtherProof || unset("apiKey") !== undefined)
  if (isAnonymous && (statusCode === 401 || statusCode === 403)) return advise(noKey)
  const isAstray = statusCode === 404 || statusCode === 405 || (url !== "" && /baseURL/.test(failure.message))
  if (!isAstray || isRetryable) return failure
  return advise(`Check "options.baseURL" of the provider "${providerID}"${at}, and the name of the model.`)
}

/** Whether a failure is the provider's own answer. */
export const isAnswer = (failure: unknown) => APICallError.isInstance(failure) && failure.statusCode !== undefined

const because = (variable: string | undefined) =>
  variable === undefined ? "" : `: the environment variable ${variable} is not set`

const connectCodes =
  /^(ECONNREFUSED|ENOTFOUND|EAI_\w+|E(HOST|NET)(UNREACH|DOWN)|UND_ERR_CONNECT_TIMEOUT|ERR_(SSL|TLS)_\w+|\w*CERT\w*|UNABLE_TO_VERIFY_\w+)$/

function connectFailure(error: unknown): string | undefined {
  if (!isRecord(error)) return undefined
  const { code, cause, message } = error
  // Fetch does not even try the ports of some other protocols.
  if (message === "bad port") return message
  // A time-out of the system counts only before the connection stands; with several addresses it has no syscall.
  const isSilent = code === "ETIMEDOUT" && (error["syscall"] === "connect" || error instanceof AggregateError)
  return typeof code === "string" && (isSilent || connectCodes.test(code)) ? code : connectFailure(cause)
}

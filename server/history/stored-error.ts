// Converts whatever was thrown into the error that is stored with a message, for the user and for the retry policy.

import type { APICallError, LoadAPIKeyError } from "@ai-sdk/provider"
import { Predicate } from "effect"
import { isRecord } from "#common/json.ts"
import {
  APIError,
  MessageAbortedError,
  MessageOutputLengthError,
  ProviderAuthError,
  type StoredError
} from "#common/records/message.ts"
import { NamedError } from "#common/records/named-error.ts"
import { parseAPICallError, parseStreamError } from "#server/history/provider-failure.ts"
import { redact } from "#server/history/redact.ts"
import { HeaderTimeoutError, InitError, ResponseStreamError, SettingError } from "#server/provider/error.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"

interface Context {
  readonly providerID: string
  /** The user has stopped the answer. */
  readonly aborted?: boolean
}

export function fromError(thrown: unknown, context: Context): StoredError {
  const message = redact(errorMessage(thrown))
  if (NamedError.hasName(thrown, "AbortError")) return new MessageAbortedError({ message }).toObject()
  if (MessageOutputLengthError.isInstance(thrown)) return new MessageOutputLengthError({}).toObject()
  if (isToolkitError<LoadAPIKeyError>(thrown, "AI_LoadAPIKeyError")) {
    return new ProviderAuthError({ providerID: context.providerID, message }).toObject()
  }
  if (thrown instanceof InitError && isToolkitError(thrown.cause, "AI_LoadAPIKeyError")) {
    return fromError(thrown.cause, context)
  }
  if (thrown instanceof SettingError) return withAdvice(thrown, context)

  const failure = findSystemFailure(thrown)
  if (failure?.code === "ECONNRESET") return temporaryError("Connection reset by server", failure)
  if (failure !== undefined && /^(Z_|ZlibError$)/.test(failure.code)) {
    return context.aborted === true
      ? new MessageAbortedError({ message }).toObject()
      : temporaryError("Response decompression failed", failure)
  }
  if (thrown instanceof HeaderTimeoutError)
    return temporaryError(message, { code: thrown.name, timeoutMs: `${thrown.ms}` })
  if (thrown instanceof ResponseStreamError) return temporaryError(message, { code: thrown.name })
  if (isToolkitError<APICallError>(thrown, "AI_APICallError")) return parseAPICallError(thrown).toObject()

  if (thrown instanceof Error) {
    const isDiskFull = diskFullMessage(thrown) !== undefined
    return new NamedError.Unknown({ message, ...(isDiskFull && { isDiskFull }) }).toObject()
  }
  try {
    return (parseStreamError(thrown) ?? new NamedError.Unknown({ message: redact(JSON.stringify(thrown)) })).toObject()
  } catch {
    // The value can't be written as JSON, for example because it is circular.
    return new NamedError.Unknown({ message }).toObject()
  }
}

/** Combines the provider's message, if there is one, with the setting to check. */
function withAdvice({ _tag: code, message: advice, cause }: SettingError, context: Context) {
  const refusal = cause === undefined ? undefined : fromError(cause, context)
  const data = APIError.isInstance(refusal) ? refusal.data : undefined
  const message = redact(data === undefined ? advice : `${data.message}\n${advice}`)
  return new APIError({ ...data, message, isRetryable: false, metadata: { ...data?.metadata, code } }).toObject()
}

/** A temporary failure, which a retry may fix. */
const temporaryError = (message: string, metadata: Readonly<Record<string, string>>) =>
  new APIError({ message, isRetryable: true, metadata }).toObject()

/** Finds the error of the operating system or of a library below the toolkit, however deeply it is wrapped. */
function findSystemFailure(thrown: unknown): { code: string; syscall: string; message: string } | undefined {
  if (!isRecord(thrown)) return undefined
  const { code, syscall = "", message = "", cause } = thrown
  return typeof code === "string" ? { code, syscall: `${syscall}`, message: `${message}` } : findSystemFailure(cause)
}

/** Recognises an error of the AI toolkit by its marker symbol, without loading the toolkit. */
const isToolkitError = <E extends Error>(thrown: unknown, name: E["name"]): thrown is E =>
  Predicate.hasProperty(thrown, Symbol.for(`vercel.ai.error.${name}`))

// Sends one HTTP request with a time limit, turns failures into typed errors, and reads the answer.

import { isRecord, optionalText, parseJson, recordOf } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { discardBody, watchBody } from "#desktop/cloud/request/stream.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface SendOptions {
  method?: string
  headers?: Record<string, string>
  body?: string | FormData | Blob | undefined
  signal?: AbortSignal | undefined
}

/** Thrown for an answer with `success: false`. The service has then certainly done nothing. */
export class RefusedError extends Error {
  override readonly message = messageText("cloud.declined")
}

const DEFAULT_TIMEOUT_MS = 20_000
const MIN_UPLOAD_TIMEOUT_MS = 120_000
const PAYMENT_REQUIRED = 402

/** Returns the response whatever its status is. The time limit and the errors also cover reading the body. */
export async function send(cloud: Cloud, url: string, options: SendOptions = {}, timeoutMs = DEFAULT_TIMEOUT_MS) {
  const budgetMs = options.body instanceof FormData ? Math.max(timeoutMs, MIN_UPLOAD_TIMEOUT_MS) : timeoutMs
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(timeoutError(budgetMs)), budgetMs).unref()
  const signal = options.signal ? AbortSignal.any([options.signal, limit.signal]) : limit.signal
  /** Also ends the request of a cancelled body, which Electron's `fetch` would leave open. */
  function onEnd() {
    clearTimeout(timer)
    limit.abort()
  }
  // Implementations of `fetch` throw different errors for an abort, so check the signal instead.
  const explain = (cause: unknown): unknown => (signal.aborted ? signal.reason : networkError(cause))
  try {
    const init = { ...options, body: options.body ?? null, signal, redirect: "error" } as const
    return watchBody(await cloud.config.fetch(url, init), { explain, onEnd })
  } catch (error) {
    clearTimeout(timer)
    throw explain(error)
  }
}

/** Returns the value of a JSON answer, without its `{success, data}` envelope if it has one. */
export async function body(response: Response, { withReason = false } = {}): Promise<unknown> {
  if (!response.ok) throw await refusalOf(response, withReason)
  if (response.status === 204) return null
  const value = parseJson(await response.text())
  if (value === undefined) throw new Error(messageText("cloud.badAnswer"))
  if (!isRecord(value)) return value
  if (value["success"] === false) throw new RefusedError()
  return "success" in value && "data" in value ? value["data"] : value
}

async function refusalOf(response: Response, withReason: boolean) {
  const { status } = response
  if (!withReason) discardBody(response)
  const reason = withReason && optionalText(recordOf(parseJson(await response.text()))["message"])
  if (status === 401) return new QuorvelError("login", messageText("cloud.signInEnded"), { status })
  if (status === PAYMENT_REQUIRED) return new QuorvelError("service", messageText("cloud.noCoins"), { status })
  return new QuorvelError("service", messageText("cloud.refused", { status }) + (reason ? `：${reason}` : ""), {
    status
  })
}

function timeoutError(budgetMs: number) {
  const seconds = Math.round(budgetMs / 1000)
  return new QuorvelError("timeout", messageText("cloud.timeout", { seconds }))
}

const networkError = (cause: unknown) => new QuorvelError("network", messageText("cloud.unreachable"), { cause })

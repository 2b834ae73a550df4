// Sends one HTTP request with a time limit, turns failures into typed errors, and reads the answer.

import { isRecord, parseJson, recordOf } from "#common/json.ts"
import { textOf } from "#desktop/cloud/answer.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { discard, relay } from "#desktop/cloud/request/stream.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface Exchange {
  method?: string
  headers?: Record<string, string>
  body?: string | FormData | Blob | undefined
  signal?: AbortSignal | undefined
}

/** Thrown for an answer with `success: false`. The service has then certainly done nothing. */
export class RefusedError extends Error {
  override readonly message = "Quorvel拒绝了本次操作"
}

const DEFAULT_TIMEOUT_MS = 20_000
const MIN_UPLOAD_TIMEOUT_MS = 120_000

/** Returns the response whatever its status is. The time limit and the errors also cover reading the body. */
export async function send(cloud: Cloud, url: string, exchange: Exchange = {}, timeoutMs = DEFAULT_TIMEOUT_MS) {
  const budgetMs = exchange.body instanceof FormData ? Math.max(timeoutMs, MIN_UPLOAD_TIMEOUT_MS) : timeoutMs
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(timedOut(budgetMs)), budgetMs).unref()
  const signal = exchange.signal ? AbortSignal.any([exchange.signal, limit.signal]) : limit.signal
  const done = () => clearTimeout(timer)
  // Implementations of `fetch` throw different errors for an abort, so check the signal instead.
  const explain = (cause: unknown): unknown => (signal.aborted ? signal.reason : unreachable(cause))
  try {
    const init = { ...exchange, body: exchange.body ?? null, signal, redirect: "error" } as const
    return relay(await cloud.config.fetch(url, init), { explain, done })
  } catch (error) {
    done()
    throw explain(error)
  }
}

/** Returns the value of a JSON answer, without its `{success, data}` envelope if it has one. */
export async function body(response: Response, { withReason = false } = {}): Promise<unknown> {
  if (!response.ok) throw await refusalOf(response, withReason)
  if (response.status === 204) return null
  const value = parseJson(await response.text())
  if (value === undefined) throw new Error("Quorvel返回了无效 JSON")
  if (!isRecord(value)) return value
  if (value["success"] === false) throw new RefusedError()
  return "success" in value && "data" in value ? value["data"] : value
}

async function refusalOf(response: Response, withReason: boolean) {
  const { status } = response
  if (!withReason) discard(response)
  const reason = withReason && textOf(recordOf(parseJson(await response.text()))["message"])
  if (status === 401) return new QuorvelError("login", "Quorvel登录已失效，请重新登录", { status })
  return new QuorvelError("service", `Quorvel接口失败（HTTP ${status}）${reason ? `：${reason}` : ""}`, { status })
}

function timedOut(budgetMs: number) {
  const seconds = Math.round(budgetMs / 1000)
  return new QuorvelError("timeout", `Quorvel服务 ${seconds} 秒内没有响应，操作未获得确认；请稍后重试或缩小检索范围`)
}

const unreachable = (cause: unknown) =>
  new QuorvelError("network", "无法连接Quorvel服务，操作未获得确认；请检查服务状态后重试", { cause })

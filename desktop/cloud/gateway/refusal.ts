// Turns failed completions into status 400, which callers don't retry: the request may have been charged already.

import { parseJson, recordOf, textOf } from "#common/json.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"

/**
 * Serves both a request that fails and an answer that breaks off while it is read.
 */
export const CONNECTION_LOST = "Quorvel模型连接中断，请先核对本次调用状态；不会自动重复生成"

const RATE_LIMITED =
  "模型入口限流或额度受限，已停止自动重试；请稍后手动重试或更换档位。不要据此判断本次是否扣费，请核对账单。"
const UNAVAILABLE =
  "模型网关暂时不可用，结果和用量尚未确认；已停止自动重试并保留当前对话，请先核对本次调用记录，持续失败请联系管理员。"
const TOO_LARGE =
  "模型请求体过大（HTTP 413）。请减少本次附件或图片大小后再发送；当前对话已保留，不会自动重试或压缩。若没有附件，请联系管理员检查网关请求大小限制。"

/**
 * The body has the form `{ error: { message } }`, so the message reaches callers as that of an
 * ordinary API error.
 */
export const finalAnswer = (message: string, headers: Record<string, string> = {}) =>
  Response.json({ error: { message } }, { status: 400, headers })

/** Leaves answers unchanged that callers wouldn't retry. */
export async function withoutRetry(response: Response) {
  const { status } = response
  const toFinalAnswer = (message: string) => finalAnswer(message, { "X-Quorvel-Original-Status": String(status) })
  // Must come before the general check, which would pass a 409 on unchanged.
  if (status === 409) return toFinalAnswer(await conflictMessage(response))
  if (status !== 413 && status !== 429 && status < 500) return response
  discardBody(response)
  return toFinalAnswer(status === 413 ? TOO_LARGE : status === 429 ? RATE_LIMITED : UNAVAILABLE)
}

async function conflictMessage(response: Response) {
  // A body that can't be read counts as empty and ends in the general message below.
  const text = await response.text().catch(() => "")
  const detail = textOf(recordOf(parseJson(text))["detail"])
  if (response.headers.get("x-quorvel-error-reason") === "content_filter")
    return "模型服务的内容审核中断了这次回答，未自动重试"
  // Compares only the beginning, because the detail may go on, as in "等待模型服务超时（60 秒）".
  if (detail.startsWith("模型返回内容异常，已按确认用量结算"))
    return "模型返回内容异常，已按确认用量结算；未自动重复调用，请核对本次账单"
  if (detail.startsWith("等待模型服务超时"))
    return "等待模型服务超时，结果和用量尚未确认；已停止自动重试，请先核对本次调用状态"
  return "本次模型调用尚未完成、请求存在冲突或用量待核对；已停止自动重试，请先核对记录，必要时联系管理员"
}

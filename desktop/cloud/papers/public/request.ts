// Requests to the public services, as far apart as each of them asks for.

import { sleep } from "#common/client/event-stream.ts"
import { bytesOf, discard } from "#desktop/cloud/request/stream.ts"

const HEADERS = {
  "User-Agent": "Quorvel-Desktop/1.0 (academic metadata search)",
  Accept: "application/atom+xml, application/json"
}
const INTERVALS_MS: Record<string, number> = { "export.arxiv.org": 3100 }
const DEFAULT_INTERVAL_MS = 400
const LONGEST_WAIT_MS = 30_000
const MAX_BYTES = 2_000_000
/** Where NCBI sends an address that it has blocked. */
const MISUSE_HOST = "misuse.ncbi.nlm.nih.gov"

/** By host, when its next request may start. */
const slots = new Map<string, number>()

export async function publicPaperRequest(address: string, signal?: AbortSignal) {
  signal?.throwIfAborted()
  await turn(new URL(address).hostname, signal)
  const init = { headers: HEADERS, credentials: "omit", redirect: "manual", signal: signal ?? null } as const
  const response = await fetch(address, init).catch((cause: unknown) => {
    signal?.throwIfAborted()
    throw new Error("无法连接公共学术来源，请检查网络后重试", { cause })
  })
  if (!response.ok) {
    discard(response)
    throw refusalOf(response, address)
  }
  if (!response.body) throw new Error("公共学术来源响应为空")
  return (await bytesOf(response, MAX_BYTES, "公共学术来源响应过大，请缩小范围")).toString()
}

/** Takes the turn before waiting for it, so that of requests made at once none overtakes another. */
async function turn(host: string, signal?: AbortSignal) {
  const now = Date.now()
  const waitMs = Math.max(0, (slots.get(host) ?? 0) - now)
  if (waitMs > LONGEST_WAIT_MS) throw new Error("公共学术来源请求过密，请稍后按来源重试")
  slots.set(host, now + waitMs + (INTERVALS_MS[host] ?? DEFAULT_INTERVAL_MS))
  if (waitMs > 0) await sleep(waitMs, signal)
  signal?.throwIfAborted()
}

function refusalOf({ status, headers }: Response, address: string) {
  if (status < 300 || status > 399) return new Error(`公共学术来源 HTTP ${status}；未自动重试`)
  const target = URL.parse(headers.get("location") ?? "", address)
  return new Error(
    target?.hostname === MISUSE_HOST
      ? "当前网络 IP 被 NCBI 限制，PubMed 来源未完成；本轮不要换词重试此来源，请核对网络或稍后再试，未绕过限制"
      : "公共学术 API 返回重定向，未跟随，不能视为检索完成"
  )
}

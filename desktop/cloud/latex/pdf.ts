// Finds and downloads the newest PDF of a LaTeX project.

import { type JsonRecord, optionalText, textOf } from "#common/json.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { send } from "#desktop/cloud/request/send.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

const TIMEOUT_MS = 120_000

/** Returns the successful job that finished last. If two finished at the same time, the one listed first wins. */
export function newestSuccessfulJob(status: unknown) {
  const successes = recordsOf(status).filter((job) => job["status"] === "success" && optionalText(job["pdf_url"]))
  return successes.reduce<JsonRecord | undefined>(
    (best, job) => (best && finishOf(job) <= finishOf(best) ? best : job),
    undefined
  )
}

/** Whether a job in the project's list is still to end. */
export const isCompiling = (status: unknown) =>
  recordsOf(status).some((job) => job["status"] === "compiling" || job["status"] === "queued")

export function latestLatexJob(status: unknown) {
  const job = newestSuccessfulJob(status)
  if (job) return job
  throw new Error(
    isCompiling(status) ? "编译尚未完成，请稍后用编译状态确认后再导出" : "该项目还没有成功编译的 PDF，请先编译"
  )
}

/** Starts the download and returns the response with its body unread. The request carries no token. */
export async function latexPdf(cloud: Cloud, status: unknown, signal?: AbortSignal) {
  const job = latestLatexJob(status)
  if (job["artifact_available"] === false || job["artifacts_deleted_at"])
    throw new Error("编译产物已过期清理，请重新编译后再导出")
  const url = URL.parse(String(job["pdf_url"]))
  const storage = URL.parse(cloud.config.authURL ?? "")
  if (!url || url.origin !== storage?.origin) throw new Error("编译产物地址不在受信任的Quorvel存储域内")

  const response = await send(cloud, url.href, { signal }, TIMEOUT_MS)
  if (response.ok) return response
  discardBody(response)
  throw new Error("编译产物下载失败，请重新编译后再试")
}

const finishOf = (job: JsonRecord) => textOf(job["finished_at"])

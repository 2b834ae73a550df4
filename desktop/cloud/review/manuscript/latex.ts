// Hands in a LaTeX project for review: compiles it, and returns the new PDF.

import { setTimeout as sleep } from "node:timers/promises"
import type { ManuscriptReviewRecord } from "#common/cloud/review.ts"
import { type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import { parseLatexReviewVersion } from "#common/latex/version.ts"
import { cutText, recordsOf, resourceRows } from "#desktop/cloud/answer.ts"
import { ecosystem } from "#desktop/cloud/capability/call.ts"
import { withinDeadline } from "#desktop/cloud/deadline.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { isCompiling, latexPdf } from "#desktop/cloud/latex/pdf.ts"
import { mayWrite, projectOf } from "#desktop/cloud/latex/project.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { bytesOf } from "#desktop/cloud/request/stream.ts"
import { MAX_TITLE_LENGTH, type ReviewSource } from "#desktop/cloud/review/manuscript/source.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/**
 * Five minutes. `waitForJob` compares the clock only between polls, so a poll already under way
 * when the time runs out still finishes and may return the job.
 */
const COMPILE_LIMIT_MS = 300_000
const POLL_MS = 2000
const MAX_PDF_BYTES = 32 * 1024 * 1024
const BAD_PDF = "审稿 PDF 为空或超过大小限制"

export const LATEX_SOURCE: ReviewSource = { kind: "latex", title: "LaTeX", maxVersionLength: 2000, readManuscript }

async function readManuscript(cloud: Cloud, record: ManuscriptReviewRecord, stop: AbortSignal) {
  const { documentID: project_id, accountID: userID } = record
  const before = await confirmVersion(cloud, record)
  const jobs = async () =>
    recordsOf(resourceRows(await ecosystem(cloud, "latex.status", { project_id }, { userID }), "jobs"))
  // The job list covers the whole project, so a compile started elsewhere also ends the attempt
  // here, before this one starts its own.
  if (isCompiling(await jobs())) throw new Error("项目正在编译，请等待完成后重新确认审稿")

  const payload = { main_file: before.mainFile }
  const started = await request(cloud, "POST", `/latex/projects/${project_id}/compile`, { payload, userID })
  // The ID picks this compile out of the project's job list below. Without it an older job could
  // be mistaken for the new one, so nothing is polled.
  const jobID = optionalText(recordOf(started)["job_id"])
  if (!jobID) throw new Error("无法确认审稿编译任务")

  // Each poll fetches the whole list again. A job that isn't listed yet gives undefined, which
  // counts as still running.
  const job = await waitForJob(async () => (await jobs()).find(({ id }) => id === jobID), stop)
  // `bytesOf` throws `BAD_PDF` while reading, as soon as the limit is passed. An empty body passes
  // it, so the next line has to catch that case.
  const pdf = await bytesOf(await latexPdf(cloud, [job], stop), MAX_PDF_BYTES, BAD_PDF)
  if (pdf.length === 0) throw new Error(BAD_PDF)
  // The second check closes the gap during the compile. `confirmVersion` throws by itself if the
  // open file changed. The comparison catches the rest, such as an edit to another file, a new
  // main file or another engine.
  const after = await confirmVersion(cloud, record)
  if (after.version !== before.version) throw new Error("项目在编译期间已变化，请保存后重新确认审稿")
  return {
    title: cutText(after.title.trim() || "LaTeX", MAX_TITLE_LENGTH),
    file: new File([pdf], "manuscript.pdf", { type: "application/pdf" })
  }
}

/**
 * Returns a version that changes with every change of the project. Throws if the open file is not the version that the
 * user has confirmed.
 */
async function confirmVersion(cloud: Cloud, record: ManuscriptReviewRecord) {
  const { documentID: project_id, accountID: userID, sourceVersion } = record
  const answer = await ecosystem(cloud, "latex.project", { project_id }, { userID })
  const project = projectOf(answer)
  if (project.id !== project_id || !mayWrite(project)) throw new Error("没有提交项目审稿的权限")

  const rows = recordsOf(resourceRows(await ecosystem(cloud, "latex.files", { project_id }, { userID }), "files"))
  // Sorting by path makes the order of the service's answer irrelevant. Otherwise the same files
  // listed in another order would look like a change.
  const files = rows
    .map((row) => [row["path"], row["version"], row["updated_at"], row["storage_url"], row["is_directory"]])
    .sort(([a], [b]) => String(a).localeCompare(String(b)))

  const { path, version } = parseLatexReviewVersion(sourceVersion)
  const file = recordOf(await ecosystem(cloud, "latex.read", { project_id, path }, { userID }))
  // `sourceVersion` names just one file and its version. The other files have no confirmed
  // version, so they are only compared between the two calls.
  if (file["path"] !== path || file["version"] !== version) throw new Error("文件版本已变化，请保存后重新确认审稿")
  const { title, mainFile, engine } = project
  // The main file and the engine are included because changing either can alter the PDF while
  // every file row stays the same. The string is only compared for equality, never parsed.
  return { title, mainFile, version: JSON.stringify([mainFile, engine, files]) }
}

/** Ignores network errors while polling, since the compile continues without a connection. */
function ignoreNetworkError(error: unknown) {
  // Undefined makes `waitForJob` pause and poll again. Other errors, such as an ended sign-in with
  // the code "login", are thrown on and end the wait.
  if (error instanceof QuorvelError && ["network", "timeout"].includes(error.code)) return undefined
  throw error
}

async function waitForJob(find: () => Promise<JsonRecord | undefined>, stop: AbortSignal) {
  const deadline = Date.now() + COMPILE_LIMIT_MS
  while (Date.now() < deadline) {
    stop.throwIfAborted()
    // Only "success", "failed" and "cancelled" end the loop. Any other status, a missing job or an
    // ignored network error leads to another round after the pause.
    const job = await find().catch(ignoreNetworkError)
    if (job?.["status"] === "success") return job
    if (job?.["status"] === "failed" || job?.["status"] === "cancelled")
      throw new Error("审稿 PDF 编译未完成，请修正编译问题后重试")
    await withinDeadline(sleep(POLL_MS), stop)
  }
  throw new Error("审稿 PDF 编译超时，请确认项目编译状态后重试")
}

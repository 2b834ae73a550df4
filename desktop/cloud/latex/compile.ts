// Starts and cancels compile jobs, downloads their PDF, and maps between source lines and places in the PDF.

import { isUUID, optionalText, recordOf } from "#common/json.ts"
import { LATEX_ENGINE_IDS, type LatexEngine } from "#common/latex/engine.ts"
import { isDocument } from "#common/latex/path.ts"
import type { PdfBox, PdfPoint, SourcePoint } from "#common/latex/records.ts"
import { isPositiveInteger } from "#desktop/cloud/answer.ts"
import { ecosystem } from "#desktop/cloud/capability/call.ts"
import { latestLatexJob, latexPdf, newestSuccessfulJob } from "#desktop/cloud/latex/pdf.ts"
import { projectRoute } from "#desktop/cloud/latex/project.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

const COMPILE_TIMEOUT_MS = 60_000
const LOOKUP_TIMEOUT_MS = 30_000
const MAX_SOURCE_PATH_LENGTH = 500
const INVALID_LOOKUP = "定位请求无效"

export async function compileReviewedLatex(cloud: Cloud, projectID: string, mainFile: string) {
  // Both checks run before the user is looked up, so an invalid entry file fails without a
  // request. The UUID check is also what `projectRoute` demands of its callers.
  if (!isUUID(projectID) || !isMainFile(mainFile)) throw new Error("编译入口无效")
  const payload = { main_file: mainFile, source: "auto" }
  const call = { payload, userID: await signedInUser(cloud), timeoutMs: COMPILE_TIMEOUT_MS }
  return request(cloud, "POST", `${projectRoute(projectID)}/compile`, call)
}

/** Returns the job's status after the request. If it isn't final, the job is still stopping. */
export async function cancelLatexCompile(cloud: Cloud, projectID: string, jobID: string, userID: string) {
  // `jobRoute` is evaluated before `request` is called, so an invalid project or job id throws and
  // nothing is sent. An answer without a usable status is an error, because callers need it to
  // tell whether the job has ended.
  const status = optionalText(
    recordOf(await request(cloud, "DELETE", jobRoute(projectID, jobID), { userID }))["status"]
  )
  if (status === undefined) throw new Error("Invalid compilation status")
  return { status }
}

export async function updateLatexEngine(cloud: Cloud, projectID: string, engine: LatexEngine, userID: string) {
  // The engine's type holds only at compile time, so the value is compared with the known ids
  // again at run time.
  if (!isUUID(projectID) || !LATEX_ENGINE_IDS.includes(engine)) throw new Error("Invalid compiler")
  return request(cloud, "PATCH", projectRoute(projectID), { payload: { engine }, userID })
}

/** Returns the newest PDF and the job that made it, or undefined before the first successful compile. */
export async function latexPreview(cloud: Cloud, projectID: string) {
  // `newestSuccessfulJob` returns undefined where `latestLatexJob` would throw, so a project that
  // was never compiled successfully isn't an error here.
  const job = newestSuccessfulJob(await statusOf(cloud, projectID, await signedInUser(cloud)))
  // Passing a list of just this job makes `latexPdf` download the same job that `jobID` names.
  return job && { response: await latexPdf(cloud, [job]), jobID: optionalText(job["id"]) }
}

/** Finds the source line for a place in the PDF. */
export async function latexSynctex(cloud: Cloud, projectID: string, point: PdfPoint, jobID?: string) {
  // The point is rebuilt from its checked fields, so other properties of the caller's object
  // aren't sent.
  const payload = pdfPointOf(point)
  if (!isUUID(projectID) || !payload) throw new Error(INVALID_LOOKUP)
  const { file: found, line } = await lookUp(cloud, projectID, jobID, "synctex", payload)
  // SyncTeX may answer "./章节/a.tex", which becomes "章节/a.tex"; leading slashes are removed too. If
  // no path is left, or the line isn't a positive integer, the result is null.
  const file = optionalText(found)?.replace(/^(\.\/)?\/*/, "")
  return file && isPositiveInteger(line) ? ({ file, line } satisfies SourcePoint) : null
}

/** Finds the place in the PDF for a source line. */
export async function latexSynctexView(cloud: Cloud, projectID: string, source: SourcePoint, jobID?: string) {
  const { file, line } = recordOf(source)
  // "./main.tex" is accepted here, although `isMainFile` refuses it as a compile entry.
  const isSource = isRelativePath(file) && file.length <= MAX_SOURCE_PATH_LENGTH && isPositiveInteger(line)
  if (!isUUID(projectID) || !isSource) throw new Error(INVALID_LOOKUP)
  const answer = await lookUp(cloud, projectID, jobID, "synctex/view", { file, line, column: 0 })
  // Without a valid page, x and y there is no box at all, but a missing width or height only
  // becomes 0.
  const point = pdfPointOf(answer)
  const width = finiteOf(answer["width"]) ?? 0
  const height = finiteOf(answer["height"]) ?? 0
  return point ? ({ ...point, width, height } satisfies PdfBox) : null
}

/**
 * With a job id, the lookup goes straight to that job. Without one, it first reads the compile
 * status and takes the newest successful job, and `latestLatexJob` throws if there is none.
 */
async function lookUp(cloud: Cloud, projectID: string, jobID: string | undefined, action: string, payload: object) {
  const userID = await signedInUser(cloud)
  const route = jobRoute(projectID, jobID ?? latestLatexJob(await statusOf(cloud, projectID, userID))["id"])
  return recordOf(await request(cloud, "POST", `${route}/${action}`, { payload, userID, timeoutMs: LOOKUP_TIMEOUT_MS }))
}

const statusOf = (cloud: Cloud, projectID: string, userID: string) =>
  ecosystem(cloud, "latex.status", { project_id: projectID }, { userID })

/**
 * Both ids become parts of the request path, so they are checked here for cancelling and for
 * lookups. The pattern refuses "..", "a/b" and an empty id, none of which could name a single job.
 */
function jobRoute(projectID: string, jobID: unknown) {
  if (!isUUID(projectID) || typeof jobID !== "string" || !/^[\w-]{1,80}$/.test(jobID)) throw new Error("编译任务无效")
  return `${projectRoute(projectID)}/compile/${jobID}`
}

/**
 * This checks points from the caller as well as those in the service's answer. Pages count from 1,
 * and x and y may be any finite numbers.
 */
function pdfPointOf(value: unknown): PdfPoint | undefined {
  const point = recordOf(value)
  const page = point["page"]
  const x = finiteOf(point["x"])
  const y = finiteOf(point["y"])
  return isPositiveInteger(page) && x !== undefined && y !== undefined ? { page, x, y } : undefined
}

const finiteOf = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : undefined)

/**
 * Forbidding a "." segment leaves one spelling for the entry file: "main.tex" passes, "./main.tex"
 * doesn't.
 */
const isMainFile = (path: unknown) => isRelativePath(path) && isDocument(path) && !path.split("/").includes(".")

/**
 * Splitting at slashes covers several cases with one test. "/a.tex", "a//b.tex" and "a/" each give
 * an empty segment, and so does an empty path, so all are refused. The colon rules out drive
 * letters such as "C:".
 */
const isRelativePath = (path: unknown): path is string =>
  typeof path === "string" &&
  !["\\", ":", "\0"].some((character) => path.includes(character)) &&
  path.split("/").every((segment) => segment !== "" && segment !== "..")

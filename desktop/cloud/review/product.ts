// The API of the review product: its projects, and the upload of manuscripts.

import { optionalText, recordOf, textOf } from "#common/json.ts"
import { isLoopback } from "#common/network/loopback.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { type CallOptions, ecosystem } from "#desktop/cloud/capability/call.ts"
import { DOCUMENT_NAME_PATTERN } from "#desktop/cloud/knowledge/upload.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { send } from "#desktop/cloud/request/send.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import { type Cloud, endpoint } from "#desktop/cloud/settings.ts"

interface ReviewProject {
  id: string
  name: string
  status: string
  createdAt: string
  fileCount: number
}

interface UploadOptions extends CallOptions {
  /** Called and awaited when the product has created the project, and again when it has started to parse the files. */
  checkpoint?: (known: { projectID: string; parseTaskID?: string }) => unknown
}

/**
 * The range is 1 to 10 files. `checkManuscripts` tests both ends, and its message repeats these
 * limits as fixed text, so a new limit has to be changed there too.
 */
const MAX_FILES = 10
const MAX_FILE_BYTES = 100 * 1024 * 1024
const MAX_NAME_LENGTH = 200
/**
 * Applies to each file separately, because each one is sent with its own `send` call.
 */
const UPLOAD_TIMEOUT_MS = 300_000
const PARSE_START_TIMEOUT_MS = 120_000
const CHECK_FIRST = "请先查看项目状态，不要重复上传或提交评审"

/** Checks the id of a project or task, because it becomes a part of a route. */
export const isReviewID = (value: unknown): value is string => typeof value === "string" && /^[\w-]{1,160}$/.test(value)

/** Returns undefined if no review product is configured. */
export const reviewBase = ({ config }: Cloud) => (config.orrinford ? endpoint(config.orrinford) : undefined)

export async function reviewProjects(cloud: Cloud, options?: CallOptions): Promise<ReviewProject[]> {
  const answer = await ecosystem(cloud, "orrinford.projects", {}, options)
  // An answer that isn't a list has to throw and not count as empty. `findUpload` in run.ts reads
  // a list without recent projects as proof that nothing was created, and would then upload the
  // manuscript again.
  if (!Array.isArray(answer)) throw new Error("Orrinford项目列表格式异常")
  // Rows without a text id or name are dropped. Other missing fields get defaults, so a
  // `fileCount` of 0 can also mean that the product gave no number.
  return recordsOf(answer).flatMap(({ id, name, status, createdAt, fileCount }) =>
    typeof id === "string" && typeof name === "string"
      ? {
          id,
          name,
          status: optionalText(status) ?? "created",
          createdAt: textOf(createdAt),
          fileCount: typeof fileCount === "number" ? fileCount : 0
        }
      : []
  )
}

/**
 * Creates a project from the files and starts parsing them. Nothing is retried: after a failure, the user has to check
 * the project first.
 */
export async function uploadReview(
  cloud: Cloud,
  files: readonly File[],
  projectName: string,
  { signal, userID: expectedUserID, checkpoint }: UploadOptions = {}
) {
  // Runs before the first request, so that refused input leaves no project behind.
  checkManuscripts(files, projectName)
  const base = reviewBase(cloud)
  if (!base) throw new Error("Orrinford服务地址尚未配置")
  // Pins the account. The later requests and checks use the returned id, so that a change of
  // account between two steps stops the upload.
  const userID = await signedInUser(cloud, expectedUserID, "账号已切换，文件未上传")
  const post = (path: string, payload: object, timeoutMs?: number) =>
    request(cloud, "POST", path, { payload, base, signal, userID, timeoutMs })

  const filenames = files.map(({ name }) => name)
  const created = recordOf(await post("/upload/presign", { filenames, project_name: projectName.trim() }))
  const { project_id: projectID, upload_urls: rows } = created
  // The id is checked before it is recorded or becomes a part of the parsing route.
  if (!isReviewID(projectID) || !Array.isArray(rows))
    throw new Error("Orrinford未返回有效上传项目，请在项目列表核对后重试")
  // Awaited before the first file is sent, so that a caller can store the project id first. If the
  // program ends during the upload, that id shows that a project exists.
  await checkpoint?.({ projectID })

  for (const { file, url, type } of uploadTargets(files, rows, { base, projectID })) {
    signal?.throwIfAborted()
    // Files go one after the other, and an upload can take minutes. The account is therefore
    // checked again before each file, not just once.
    await signedInUser(cloud, userID, "账号已切换，文件上传已停止")
    // This `catch` handles only requests without an answer, after which the file may or may not
    // have arrived. An answer with an error status is handled below.
    const { ok, status } = await uploadFile(cloud, url, { file, type, signal }).catch((cause: unknown) => {
      const state = "上传状态未确认，尚未启动解析；请先核对项目文件，不要重复上传或提交评审"
      throw new Error(`Orrinford项目 ${projectID} 的文件 ${file.name} ${state}`, { cause })
    })
    if (!ok) throw new Error(`Orrinford文件上传失败（${status}），项目 ${projectID} 尚未启动解析；请勿提交评审`)
  }
  // The last check in the loop came before the last file was sent, so the account may have changed
  // since then.
  await signedInUser(cloud, userID, "账号已切换，解析未启动")

  const route = `/upload/process/${encodeURIComponent(projectID)}`
  const answer = await post(route, { parse_mode: "standard" }, PARSE_START_TIMEOUT_MS).catch((cause: unknown) => {
    throw new Error(`Orrinford项目 ${projectID} 的文件已上传，但解析启动状态未确认；${CHECK_FIRST}`, { cause })
  })
  const receipt = recordOf(answer)
  // The default applies only if the receipt omits `project_id`. A null or a different id fails the
  // comparison below.
  const { task_id: parseTaskID, project_id: parsedProjectID = projectID } = receipt
  if (!isReviewID(parseTaskID) || parsedProjectID !== projectID)
    throw new Error(`Orrinford项目 ${projectID} 的解析回执异常，完成状态未确认；${CHECK_FIRST}`)
  await checkpoint?.({ projectID, parseTaskID })
  // The order matters: the checked ids and the fixed status replace whatever the receipt contains
  // under these names.
  return { ...receipt, task_id: parseTaskID, project_id: projectID, status: "processing" }
}

/** Returns the product's progress report on the parsing. */
export async function reviewUploadProgress(cloud: Cloud, taskID: string, options: CallOptions = {}) {
  // Since the function is async, this becomes a rejection, which `readTask` in run.ts can catch
  // when it awaits the promise.
  if (!isReviewID(taskID)) throw new Error("Orrinford解析任务编号无效")
  return request(cloud, "GET", `/upload/task/${encodeURIComponent(taskID)}`, { ...options, base: reviewBase(cloud) })
}

function checkManuscripts(files: readonly File[], projectName: string) {
  const names = new Set(files.map(({ name }) => name))
  // Names must be unique because the upload addresses are matched to the files by name. Two files
  // called "a.pdf" give a set of 1, which is less than 2.
  if (files.length === 0 || files.length > MAX_FILES || names.size < files.length)
    throw new Error("请选择 1–10 个文件，文件名不能重复")
  const isManuscript = ({ name, size }: File) => DOCUMENT_NAME_PATTERN.test(name) && size > 0 && size <= MAX_FILE_BYTES
  if (!files.every(isManuscript)) throw new Error("Orrinford支持非空 PDF、DOCX、TXT、MD 文件，每个文件不超过 100 MB")
  // The length is measured before trimming, so surrounding spaces count towards the 200, although
  // `uploadReview` sends the trimmed name.
  if (!projectName.trim() || projectName.length > MAX_NAME_LENGTH) throw new Error("请提供不超过 200 字的项目名称")
}

/** Returns the upload address of each file. All addresses are checked before the first upload. */
function uploadTargets(
  files: readonly File[],
  rows: readonly unknown[],
  { base, projectID }: { base: string; projectID: string }
) {
  // A repeated file name collapses in the map. Rows for a and a against files a and b pass the
  // length check with 2, but leave a map of 1 and are refused.
  const byName = new Map(recordsOf(rows).map((row) => [row["filename"], row]))
  if (rows.length !== files.length || byName.size !== files.length)
    throw new Error(`Orrinford上传地址与文件不匹配，请核对项目 ${projectID}`)
  return files.map((file) => {
    // The counts can't reveal a wrong name. Rows for a and c match files a and b in number, but
    // the lookup of b finds no address.
    const { url, content_type: type } = recordOf(byName.get(file.name))
    if (typeof url !== "string" || typeof type !== "string")
      throw new Error(`Orrinford缺少文件上传地址，请核对项目 ${projectID}`)
    if (!isSafeTarget(url, base)) throw new Error("Orrinford返回了不安全的上传地址")
    return { file, url, type }
  })
}

function isSafeTarget(address: string, base: string) {
  const url = URL.parse(address)
  if (!url || url.username || url.password || url.hash) return false
  // HTTPS may lead to any host, since storage can be elsewhere. Another protocol needs a loopback
  // host and the same origin as the product, port included: port 9000 is refused if the product
  // uses 8080.
  return url.protocol === "https:" || (url.origin === new URL(base).origin && isLoopback(url.hostname))
}

/** Uploads a file. The address is signed, so the request carries no token. */
async function uploadFile(
  cloud: Cloud,
  url: string,
  { file, type, signal }: { file: File; type: string; signal: AbortSignal | undefined }
) {
  // The content type is the one the product sent with the address, not the browser's `file.type`,
  // because a signature can cover this header.
  const options = { method: "PUT", headers: { "Content-Type": type }, body: file, signal }
  const response = await send(cloud, url, options, UPLOAD_TIMEOUT_MS)
  discardBody(response)
  return response
}

// Uploads documents, and reports how far the service has processed them.

import { FILE_LIMIT, LIBRARY_FORMATS, type ResourceProgress } from "#common/cloud/knowledge.ts"
import { type JsonRecord, recordOf } from "#common/json.ts"
import { LOCAL_BACKEND } from "#common/product.ts"
import { firstText, recordsOf, resourceRows } from "#desktop/cloud/answer.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { type DirectoryTarget, isResourceID } from "#desktop/cloud/knowledge/collections.ts"
import { request } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/** The formats that the cloud can parse, and that the review product accepts. */
export const DOCUMENT_NAME_PATTERN = /\.(pdf|docx|txt|md)$/i
/**
 * Neither pattern has the `g` flag, so `test` keeps no position between calls and one shared
 * object can check many names. The `$` ties the extension to the end of the name, and `i` lets
 * upper-case extensions pass.
 */
const LIBRARY_NAME_PATTERN = new RegExp(`\\.(${LIBRARY_FORMATS.join("|")})$`, "i")

/**
 * The accepted extensions depend on the backend: the local one takes every library format, and any
 * other takes only the four in `DOCUMENT_NAME_PATTERN`.
 */
export const uploadNamePattern = ({ backend }: Pick<Cloud, "backend">) =>
  backend === LOCAL_BACKEND ? LIBRARY_NAME_PATTERN : DOCUMENT_NAME_PATTERN

interface UploadFile {
  name: string
  data: Blob
}

const UPLOAD_TIMEOUT_MS = 120_000
const MAX_TASKS = 100

/** Uploads into a knowledge base, or to the uploaded files if there is no target. Returns the service's answer. */
export async function upload(
  cloud: Cloud,
  files: readonly UploadFile[],
  target?: Omit<DirectoryTarget, "page">,
  options?: CallOptions
) {
  // The quota is read anew for each upload, because the bytes that remain change as files are
  // added. It is read before the names are checked, so even a refused upload costs this one
  // request.
  const quota = recordOf(await request(cloud, "GET", "/knowledgebase/quota", options))
  // `every` is true for an empty list, so an upload without files passes the name test and is
  // refused by `isWithinQuota` instead.
  if (!files.every(({ name }) => uploadNamePattern(cloud).test(name)) || !isWithinQuota(quota, files))
    throw new Error("Upload exceeds quota or unsupported file")
  const payload = new FormData()
  if (target) {
    payload.set("kb_id", target.kb_id)
    if (target.folder_id) payload.set("folder_id", target.folder_id)
    payload.set("parse_mode", "standard")
  }
  // `append` keeps all the files under the one field name. `set` would leave only the last of
  // them.
  for (const { name, data } of files) payload.append("files", data, name)
  const route = target ? "/knowledgebase/doc/upload" : "/knowledgebase/temporary/upload-file"
  // The caller's options are spread first, so the payload and the long timeout given here win over
  // theirs.
  return request(cloud, "POST", route, { ...options, payload, timeoutMs: UPLOAD_TIMEOUT_MS })
}

/** Returns the service's records. `resourceProgress` converts them for display. */
export async function progress(cloud: Cloud, tasks: readonly string[], options?: CallOptions): Promise<JsonRecord[]> {
  // The lower bound is needed because `every` accepts an empty list.
  if (tasks.length < 1 || tasks.length > MAX_TASKS || !tasks.every(isResourceID))
    throw new Error("Invalid upload tasks")
  const payload = { task_ids: tasks }
  const answer = await request(cloud, "POST", "/knowledgebase/doc/upload/progress/batch", { ...options, payload })
  return recordsOf(resourceRows(answer, "tasks", "items", "data"))
}

/** Returns one entry for each requested task. */
export const resourceProgress = (answer: readonly JsonRecord[], tasks: readonly string[]): ResourceProgress[] =>
  tasks.map((id) => {
    // A task that the service left out still gets an entry: status `UNKNOWN`, progress 0 and its
    // id as the name. If an id occurs twice, the first record counts.
    const record = answer.find((row) => row["id"] === id) ?? { status: "unknown" }
    // The text "85" becomes 85. Text that isn't a number becomes NaN and is shown as 0, and 140 is
    // cut to 100.
    const percent = Number(record["progress_target"] ?? record["progress"] ?? 0)
    return {
      id,
      name: firstText(record["file_name"], record["doc_name"], record["name"], id),
      status: firstText(record["status"]).toUpperCase(),
      progress: Number.isFinite(percent) ? Math.min(100, Math.max(0, percent)) : 0,
      message: firstText(record["message"])
    }
  })

/**
 * `max_size` limits each file, while `upload_bytes` limits their sum. With 10 and 15, two files of
 * 8 bytes each fit, but their total of 16 is refused. A count limit that is absent, zero or not a
 * number falls back to `FILE_LIMIT`.
 */
function isWithinQuota(quota: JsonRecord, files: readonly UploadFile[]) {
  const { max_size: maxSize, upload_bytes: remainingBytes, batch_upload_count_limit: maxCount } = quota
  if (!isSize(maxSize) || !isSize(remainingBytes)) throw new Error("Invalid upload quota")
  const hasAllowedSize = ({ data }: UploadFile) => data.size > 0 && data.size <= maxSize
  const total = files.reduce((sum, { data }) => sum + data.size, 0)
  return (
    files.length > 0 &&
    files.length <= (Number(maxCount) || FILE_LIMIT) &&
    files.every(hasAllowedSize) &&
    total <= remainingBytes
  )
}

/**
 * `Number.isFinite` doesn't convert, so the text "5" is refused. It doesn't narrow the type
 * either, hence the `Number` call in the comparison.
 */
const isSize = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0

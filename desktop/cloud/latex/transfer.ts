// Creates folders and files in a project. It never overwrites anything.

import { isUUID, recordOf } from "#common/json.ts"
import { latexTransferPath, parentPaths } from "#common/latex/path.ts"
import type { LatexUpload, TransferReceipt } from "#common/latex/records.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { latexFiles, latexProject, mayWrite, projectRoute } from "#desktop/cloud/latex/project.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud, LatexListing } from "#desktop/cloud/settings.ts"

interface Transfer {
  projectID: string
  path: string
  accountID: string | undefined
  kind: "file" | "folder"
}

/** The files of a dropped folder share a listing for this long. Reading it for each file would triple the requests. */
const LISTING_LIFE_MS = 5_000
const UPLOAD_TIMEOUT_MS = 300_000
const FORBIDDEN = 403
const CONFLICT = 409

export function createLatexFolder(cloud: Cloud, projectID: string, rawPath: string, accountID?: string) {
  return transfer(cloud, { projectID, path: rawPath, accountID, kind: "folder" }, async (path, userID) => {
    // Each segment is encoded on its own, so that the slashes stay separators: "my notes/a"
    // becomes "my%20notes/a".
    const route = `${projectRoute(projectID)}/files/${path.split("/").map(encodeURIComponent).join("/")}`
    const answer = recordOf(await request(cloud, "PUT", route, { payload: { is_directory: true }, userID }))
    // An answer for another path counts as a failure. The error passes through the catch in
    // `transfer`, which drops the cached listings.
    if (answer["path"] !== path || answer["is_directory"] !== true) throw new Error("目录创建结果未确认")
  })
}

export async function uploadLatexFile(cloud: Cloud, projectID: string, file: LatexUpload, accountID?: string) {
  const { bytes, name, mimeType } = recordOf(file)
  // Checks the values at run time, as the declared type doesn't guarantee them. An empty
  // `mimeType` is allowed and replaced below.
  if (!(bytes instanceof Uint8Array) || typeof name !== "string" || typeof mimeType !== "string")
    throw new Error("上传文件格式不合法")

  return transfer(cloud, { projectID, path: file.path, accountID, kind: "file" }, async (path, userID) => {
    const payload = new FormData()
    payload.set("file", new Blob([file.bytes], { type: mimeType || "application/octet-stream" }), path)
    payload.set("path", path)
    const route = `${projectRoute(projectID)}/files/upload`
    const answer = await request(cloud, "POST", route, { payload, userID, timeoutMs: UPLOAD_TIMEOUT_MS })
    if (recordOf(answer)["path"] !== path) throw new Error("上传返回的文件路径不匹配")
  })
}

/**
 * Runs the checks that folders and files share, and calls `create` only if the path is free in the
 * listing. `create` gets the normalized path, and must throw unless the service confirms it.
 */
async function transfer(
  cloud: Cloud,
  { projectID, path: rawPath, accountID, kind }: Transfer,
  create: (path: string, userID: string) => Promise<void>
): Promise<TransferReceipt> {
  const path = latexTransferPath(rawPath)
  if (!path || !isUUID(projectID)) throw new Error("项目或文件路径不合法")
  const userID = await signedInUser(cloud, accountID)
  const listing = await sharedListing(cloud, projectID, userID)
  if (parentPaths(path).some((parent) => listing.get(parent) === "file")) throw new Error("父路径已被文件占用")
  // The kind isn't compared: a folder at the path of an upload also gives "exists".
  if (listing.has(path)) return { path, outcome: "exists" }

  try {
    await create(path, userID)
  } catch (error) {
    // After any error, the listing may be out of date: another user may have created the path.
    cloud.latexListings.clear()
    // A conflict alone doesn't prove that the path exists, so the listing is read again. This
    // works only because the cache was cleared above; otherwise the old listing would come back.
    const isConflict = error instanceof QuorvelError && error.status === CONFLICT
    if (isConflict && (await sharedListing(cloud, projectID, userID)).has(path)) return { path, outcome: "exists" }
    throw error
  }
  // The map is shared with other transfers of this user and project. Without these entries, a
  // second upload to the same path within the listing's life would not see the first one.
  for (const parent of parentPaths(path)) listing.set(parent, "folder")
  listing.set(path, kind)
  await signedInUser(cloud, userID)
  return { path, outcome: "created" }
}

function sharedListing(cloud: Cloud, projectID: string, userID: string) {
  const { latexListings: listings } = cloud
  // The user is part of the key because a listing also stands for that user's right to write.
  const key = `${userID} ${projectID}`
  const cachedListing = listings.get(key)
  if (cachedListing) return cachedListing

  const listing = writableListing(cloud, projectID, userID)
  // After a clear, a newer listing may be stored under the same key. The timer of the old one must
  // not remove it.
  const forget = () => listings.get(key) === listing && listings.delete(key)
  // The promise is stored, not its result, so that transfers that start together share one
  // reading.
  listings.set(key, listing)
  // The life counts from the arrival of the listing. A failed one is forgotten at once, so the
  // next transfer asks again. The timer doesn't keep the process running.
  listing.then(() => setTimeout(forget, LISTING_LIFE_MS).unref(), forget)
  return listing
}

async function writableListing(cloud: Cloud, projectID: string, userID: string): Promise<LatexListing> {
  // Checked only when a listing is read, so transfers that use a cached one don't ask for the role
  // again.
  if (!mayWrite(await latexProject(cloud, projectID, { userID })))
    throw new QuorvelError("service", "项目没有写入权限", { status: FORBIDDEN })
  const files = await latexFiles(cloud, projectID, { userID })
  return new Map(files.map(({ path, directory }) => [path, directory ? "folder" : "file"]))
}

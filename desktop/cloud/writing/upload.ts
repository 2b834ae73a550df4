// Uploads local images for the writing agent, or into the LaTeX project that it works on.

import { createHash } from "node:crypto"
import { recordOf } from "#common/json.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { latexFiles } from "#desktop/cloud/latex/project.ts"
import { request } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface WritingFiles extends CallOptions {
  /** "latex" stands for a LaTeX project, anything else for a writing document. */
  editorType?: string | undefined
  projectID?: string | undefined
}

export const MAX_IMAGE_BYTES = 15 * 1024 * 1024
const CHAT_TIMEOUT_MS = 300_000
const PROJECT_TIMEOUT_MS = 120_000

/** Returns the backend's answers to the uploads, and the paths of images that are now in the project. */
export async function prepareWritingFiles(cloud: Cloud, files: readonly File[], target: WritingFiles) {
  const { editorType, projectID = "", signal, userID } = target
  const uploads: unknown[] = []
  const projectImagePaths: string[] = []
  for (const file of files) checkImage(file)
  for (const file of files) {
    signal?.throwIfAborted()
    if (editorType === "latex")
      projectImagePaths.push(await uploadProjectImage(cloud, projectID, file, { signal, userID }))
    else uploads.push(await uploadWritingImage(cloud, file, { signal, userID }))
  }
  return { uploads, projectImagePaths }
}

export async function uploadWritingImage(cloud: Cloud, file: File, options: CallOptions = {}) {
  checkImage(file)
  const payload = new FormData()
  payload.set("file", file)
  return request(cloud, "POST", "/writing/chat-images/upload", { ...options, payload, timeoutMs: CHAT_TIMEOUT_MS })
}

/** Uploads an image under a path made from its hash, so that the same image is stored only once. */
async function uploadProjectImage(cloud: Cloud, projectID: string, file: File, options: CallOptions) {
  const digest = createHash("sha256")
    .update(Buffer.from(await file.arrayBuffer()))
    .digest("hex")
  const path = projectImagePath(digest, file.name.slice(file.name.lastIndexOf(".") + 1).toLowerCase())
  if (await hasProjectFile(cloud, projectID, path, options)) return path

  const payload = new FormData()
  payload.set("file", file, path)
  // Some servers drop the folders from the name of an uploaded file.
  payload.set("path", path)
  const route = `/latex/projects/${encodeURIComponent(projectID)}/files/upload`
  const answer = await request(cloud, "POST", route, { ...options, payload, timeoutMs: PROJECT_TIMEOUT_MS })
    .catch((cause: unknown) => {
      throw new Error(`LaTeX 图片上传未确认，请先核对项目文件 ${path}，不要重复上传或覆盖已有文件`, { cause })
    })
    .finally(() => cloud.latexListings.clear())
  if (recordOf(answer)["path"] !== path) throw new Error(`LaTeX 图片回执路径不匹配，请核对项目文件 ${path}`)
  return path
}

export const projectImagePath = (digest: string, extension: string) => `agent-images/${digest}.${extension}`

export const hasProjectFile = async (cloud: Cloud, projectID: string, path: string, options: CallOptions) =>
  (await latexFiles(cloud, projectID, options)).some((file) => file.path === path)

function checkImage({ name, size }: File) {
  if (!/\.(png|jpe?g|webp|gif)$/i.test(name) || size === 0 || size > MAX_IMAGE_BYTES)
    throw new Error("请选择不超过 15 MB 的 PNG、JPEG、WebP 或 GIF 图片")
}

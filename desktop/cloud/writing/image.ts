// Reuses an image that the account has already generated and paid for.

import { recordOf } from "#common/json.ts"
import { recordsOf, resourceRows } from "#desktop/cloud/answer.ts"
import { latexAssetBytes, readLatexAsset } from "#desktop/cloud/capability/asset.ts"
import { type CallOptions, ecosystem, ecosystemFile } from "#desktop/cloud/capability/call.ts"
import { latexRead } from "#desktop/cloud/latex/project.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"
import { placeFigure } from "#desktop/cloud/writing/figure.ts"
import {
  hasProjectFile,
  MAX_IMAGE_BYTES,
  prepareWritingFiles,
  projectImagePath
} from "#desktop/cloud/writing/upload.ts"

/**
 * Names the image and its target. Which of the two targets counts depends on the capability's
 * name, not on the fields that are filled in.
 */
export interface ImageReuse {
  image_id: string
  /** The writing document that gets the image. */
  document_id?: string
  /**
   * The block that the image follows. Without it, the image goes to the end of the document.
   */
  after_block_id?: string
  caption?: string
  /** The LaTeX project that gets the image. */
  project_id?: string
}

/**
 * Compared with the first bytes of the download, so the check doesn't rely on a file name or a
 * declared type.
 */
const PNG_SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex")
const IMPORT_NOTICE =
  "图片已存入项目，正文尚未引用。需要时用 \\includegraphics 按返回的 path 引用；没有重新生成图片，也没有再次计费。"

/**
 * Inserts the image into a writing document for "writing.image_insert", and into a LaTeX project for any other
 * capability.
 */
export async function reuseGeneratedImage(
  cloud: Cloud,
  name: string,
  parameters: ImageReuse,
  options: CallOptions = {}
) {
  const userID = await signedInUser(cloud, options.userID, "账号已切换，未导入图片")
  // Passes the account to every step, so that each fails if another one signs in.
  const accountOptions = { ...options, userID }
  const answer = await ecosystem(cloud, "writing.images", { limit: 100 }, accountOptions)
  // Ids are compared as text, so a numeric 7 in the answer matches the parameter "7". An image
  // beyond the 100 requested rows isn't found.
  const image = recordsOf(resourceRows(answer, "images", "items")).find(({ id }) => String(id) === parameters.image_id)
  if (!image || typeof image["url"] !== "string")
    throw new Error("当前账号没有此图片；请查询 writing.images，不要重新生成")
  if (name !== "writing.image_insert")
    return { ...(await importImage(cloud, parameters, accountOptions)), images: [image] }

  const { image_id, document_id = "", after_block_id, caption = "" } = parameters
  // The block's id is derived from the image's id. Repeating the call therefore finds the existing
  // block with the same source and leaves the document as it is, instead of adding a second copy.
  const action = {
    kind: "insert_figure",
    new_block_id: `quorvel-image-${image_id}`,
    src: image["url"],
    after_block_id,
    caption_text: caption
  }
  const wording = {
    noVersion: "缺少文稿版本，未插入图片",
    unconfirmed: "插图回读未确认，请核对文稿，不要重新生图"
  }
  // Reads the document back after the change and throws if the figure isn't there, so "inserted"
  // below is a confirmed fact.
  await placeFigure(cloud, document_id, action, wording, accountOptions)
  return { document_id, inserted: true, images: [image] }
}

/**
 * Downloads the image, uploads it into the project and proves the result by reading it back. The
 * digest of the downloaded bytes links the steps: it determines the expected path and must match
 * the stored file.
 */
async function importImage(cloud: Cloud, { image_id, project_id = "" }: ImageReuse, options: CallOptions) {
  const response = await ecosystemFile(cloud, "writing.image_download", { image_id }, options)
  const { bytes, digest } = await latexAssetBytes(response, Number(response.headers.get("content-length")))
  // Checked before the upload, so a file that is too large or no PNG leaves the project unchanged.
  if (bytes.length > MAX_IMAGE_BYTES || !PNG_SIGNATURE.equals(bytes.subarray(0, PNG_SIGNATURE.length)))
    throw new Error("图片不是有效 PNG 或超过15MB，未上传")

  const file = new File([bytes], "generated.png", { type: "image/png" })
  const target = { ...options, editorType: "latex", projectID: project_id }
  const [path] = (await prepareWritingFiles(cloud, [file], target)).projectImagePaths
  // The path must be the one that follows from the content. A missing path fails here too, and the
  // steps below can rely on it.
  if (path !== projectImagePath(digest, "png")) throw new Error("图片上传路径未确认，不要重复上传")

  if (!(await hasProjectFile(cloud, project_id, path, options)))
    throw new Error("项目图片回读未确认，请核对项目文件，不要重新生图")
  const { storage_url: url, size } = recordOf(await latexRead(cloud, project_id, path, options))
  const stored = await readLatexAsset(cloud, project_id, { url, size }, options.signal)
  // The file's presence isn't enough, since the path could hold other bytes. The stored asset is
  // downloaded and its digest compared with that of the original.
  if (stored.digest !== digest) throw new Error("项目图片字节校验未通过，未覆盖文件；请核对项目资源")
  return { project_id, path, uploaded: true, notice: IMPORT_NOTICE }
}

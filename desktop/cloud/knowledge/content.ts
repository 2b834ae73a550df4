// Reads the parsed text of documents for a model, page by page.

import { FILE_LIMIT } from "#common/cloud/knowledge.ts"
import { type JsonRecord, optionalText, recordOf, textOf } from "#common/json.ts"
import { firstText, isIntegerBetween, recordsOf } from "#desktop/cloud/answer.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { type DirectoryTarget, documents, knowledge } from "#desktop/cloud/knowledge/collections.ts"
import { contentPages } from "#desktop/cloud/knowledge/excerpt.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { runAsOneUser, signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/** The page of the folder that lists the documents. Without a knowledge base, the ids are those of uploaded files. */
interface ContentTarget extends Partial<DirectoryTarget> {
  offset?: number | undefined
}

/**
 * Limits the JSON of all rows of uploaded files, metadata and text together. Documents of a
 * knowledge base are held to the text budget alone.
 */
const MAX_BYTES = 40_000
/** The rest is left for what else a row contains. */
const TEXT_BUDGET_BYTES = 30_000
/** What a row needs for the position in its text, and for its citation marker. */
const ADDED_BYTES = 100
const UNAVAILABLE = "解析正文尚不可用；PDF预览链接不等于已读取正文，不自动下载或上传"

export async function content(cloud: Cloud, ids: readonly string[], target: ContentTarget = {}, options?: CallOptions) {
  const { kb_id, page = 1, offset = 0 } = target
  if (ids.length < 1 || ids.length > FILE_LIMIT || !ids.every((id) => optionalText(id)?.trim()))
    throw new Error(`请选择 1–${FILE_LIMIT} 个文件 ID`)
  // The page is checked even without a knowledge base, where it is not used.
  if (!isIntegerBetween(page, 1, 1000) || !isIntegerBetween(offset, 0, 10_000_000))
    throw new Error("目录页或正文偏移无效")
  return kb_id
    ? documentTexts(cloud, ids, { ...target, kb_id, page, offset }, options)
    : fileTexts(cloud, ids, offset, options)
}

async function fileTexts(
  cloud: Cloud,
  ids: readonly string[],
  offset: number,
  options?: CallOptions
): Promise<JsonRecord[]> {
  const payload = { doc_ids: ids }
  const answer = await request(cloud, "POST", "/knowledgebase/temporary/content", { ...options, payload })
  if (!Array.isArray(answer)) throw new Error("临时文件正文格式异常")
  // The service may send numeric ids, so they are compared as strings. Rows that were not asked
  // for are dropped, and a requested id without a row is left out silently.
  const rows = recordsOf(answer).filter((row) => ids.includes(String(row["id"])))
  const metadata = rows.map((row) => ({ ...row, content: "" }))
  // The metadata is measured with blank texts. Two rows of 56 bytes in all leave 40,000 - 56 - 200
  // = 39,744, which the text budget then lowers to 30,000.
  const room = MAX_BYTES - Buffer.byteLength(JSON.stringify(metadata)) - rows.length * ADDED_BYTES
  if (room < ADDED_BYTES) throw new Error("文件元数据超过输出预算，请逐份读取；未将正文伪装成完整结果")
  const texts = rows.map((row) => textOf(row["content"]))
  // The position fields are added only if a text is cut or the reading began past its start. A
  // short text read from 0 keeps the shape of its row.
  return contentPages(texts, offset, Math.min(TEXT_BUDGET_BYTES, room)).map(({ content, ...pageInfo }, index) => ({
    ...rows[index],
    content,
    ...((pageInfo.truncated || offset > 0) && pageInfo)
  }))
}

function documentTexts(
  cloud: Cloud,
  ids: readonly string[],
  { offset, ...target }: DirectoryTarget & { offset: number },
  options?: CallOptions
): Promise<JsonRecord[]> {
  const { kb_id } = target
  return runAsOneUser(cloud, "账号已切换，不返回原账号正文", async (userID) => {
    if (!(await knowledge(cloud, options)).some(({ id }) => id === kb_id))
      throw new Error("知识库不存在或当前账号无权访问")
    // Only the given page of the folder is listed, so a document on another page is refused too.
    // One unreadable id fails the call before any text is requested.
    const readableIDs = (await documents(cloud, target, options)).data.filter(mayPreview).map(({ id }) => firstText(id))
    if (!ids.every((id) => readableIDs.includes(id)))
      throw new Error(
        "文档不在指定目录页或没有预览权限；请先用 quorvel_documents 确认 kb_id、folder_id 和 page，不猜测编号"
      )

    const texts: string[] = []
    for (const id of ids) {
      // Each request takes time in which the account can change, so this is checked again before
      // every document.
      await signedInUser(cloud, userID, "账号已切换，停止读取知识库正文")
      const payload = { kb_id, doc_id: id }
      const answer = recordOf(await request(cloud, "POST", "/knowledgebase/doc/preview", { ...options, payload }))
      // Other types may carry a link in their content, which must not pass for text. The empty
      // string marks them as unavailable below.
      texts.push(answer["type"] === "md" ? textOf(answer["content"]) : "")
    }
    return contentPages(texts, offset, TEXT_BUDGET_BYTES).map((page, index) => {
      const state = texts[index] === "" ? { status: "unavailable", note: UNAVAILABLE } : { status: "success" }
      return { id: ids[index], kb_id, ...page, ...state }
    })
  })
}

/**
 * A row without a list of access rights counts as not readable.
 */
export const mayPreview = ({ access }: JsonRecord) => Array.isArray(access) && access.includes("preview")

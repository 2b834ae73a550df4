// Inserts an image into a writing document: reads the document, changes that version, and reads it again to check.

import { isRecord, type JsonRecord, recordOf, textOf } from "#common/json.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { request } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"
import { writingDocument } from "#desktop/cloud/writing/documents.ts"

type Wording = Record<"noVersion" | "unconfirmed", string>

/**
 * Returns the changed tree, or the same one if it already contains the figure. The block's id is fixed by the action,
 * so a figure is never inserted twice.
 */
export function insertWritingFigure(tree: unknown, action: JsonRecord) {
  const document = recordOf(tree)
  const content = document["content"]
  if (document["type"] !== "doc" || !Array.isArray(content)) throw new Error("文稿结构不支持图片插入")
  const { kind, new_block_id: id, src, after_block_id: previousBlockID, caption_text, alt, batch_id: batchID } = action
  if (kind !== "insert_figure" || typeof id !== "string" || id === "") throw new Error("图片动作缺少稳定的块编号")
  if (!isSafeImage(src)) throw new Error("图片地址不安全")
  const caption = textOf(caption_text)
  if (caption.includes("{{")) throw new Error("含引用的图注需要原编辑器处理")

  const blocks = content.map(recordOf)
  const indexOf = (blockID: unknown) => blocks.findIndex(({ attrs }) => recordOf(attrs)["block_id"] === blockID)
  const existingBlock = blocks[indexOf(id)]
  if (existingBlock) {
    const [image] = recordsOf(existingBlock["content"])
    if (existingBlock["type"] === "figure" && recordOf(image?.["attrs"])["src"] === src) return tree
    throw new Error("图片块编号冲突")
  }

  const previousIndex = previousBlockID ? indexOf(previousBlockID) : blocks.length - 1
  if (previousBlockID && previousIndex < 0) throw new Error("插图位置已变化，请重新读取文稿")
  const pendingAttributes = typeof batchID === "string" &&
    batchID !== "" && { pending_kind: "insert", pending_batch_id: batchID }
  const figure = {
    type: "figure",
    attrs: { block_id: id, ...pendingAttributes },
    content: [
      { type: "image_block", attrs: { src, alt: textOf(alt) } },
      { type: "caption", content: caption ? [{ type: "text", text: caption }] : [] }
    ]
  }
  return { ...document, content: content.toSpliced(previousIndex + 1, 0, figure) }
}

/** Applies an image action that the writing agent has sent to the editor, and reports that to the agent. */
export async function applyWritingFigure(
  cloud: Cloud,
  documentID: string,
  conversationID: string,
  action: JsonRecord,
  options: CallOptions = {}
) {
  const wording = { noVersion: "缺少文稿版本，无法安全插图", unconfirmed: "图片写入后未通过回读核验" }
  await placeFigure(cloud, documentID, action, wording, options)
  const payload = { conversation_id: conversationID, block_ids: [action["new_block_id"]] }
  await request(cloud, "POST", "/writing/editor_action_applied", { ...options, payload })
}

export async function placeFigure(
  cloud: Cloud,
  documentID: string,
  action: JsonRecord,
  { noVersion, unconfirmed }: Wording,
  options: CallOptions = {}
) {
  const { updated_at: version, content_json: tree } = await writingDocument(cloud, documentID, options)
  if (typeof version !== "string" || version === "") throw new Error(noVersion)
  const changed = insertWritingFigure(tree, action)
  if (changed !== tree) {
    // The backend refuses the change if the document is no longer at this version.
    const payload = { content_json: changed, base_content_json: tree, base_updated_at: version }
    await request(cloud, "PATCH", `/writing/documents/${encodeURIComponent(documentID)}`, { ...options, payload })
  }
  const { content_json: stored } = await writingDocument(cloud, documentID, options)
  if (!isRecord(stored) || insertWritingFigure(stored, action) !== stored) throw new Error(unconfirmed)
}

function isSafeImage(value: unknown): value is string {
  const url = URL.parse(textOf(value))
  return url?.protocol === "https:" && !url.username && !url.password
}

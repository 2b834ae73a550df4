// Reads the account's knowledge bases and their folders.

import { type JsonRecord, optionalText, recordOf, textOf, withoutAbsent } from "#common/json.ts"
import { firstText, recordsOf, resourceRows } from "#desktop/cloud/answer.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { request } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export interface KnowledgeBase {
  id: string
  name?: string
  type?: string
  role?: string
  description?: string
  /** The number of documents, if the service states it. */
  doc_count?: number
}

/** A page of a folder. Without a folder id, it is the root folder. */
export interface DirectoryTarget {
  kb_id: string
  folder_id?: string | undefined
  /** The first page is 1. */
  page?: number | undefined
}

/** The rows are as the service returns them. */
interface Directory {
  data: JsonRecord[]
  /** The number of documents in the folder. */
  total: number
  /** All folders of the knowledge base. */
  folders: JsonRecord[]
}

export const DIRECTORY_PAGE_SIZE = 50

export async function knowledge(cloud: Cloud, options?: CallOptions): Promise<KnowledgeBase[]> {
  const answer = await request(cloud, "POST", "/knowledgebase/list", { ...options, payload: {} })
  if (!Array.isArray(answer)) throw new Error("Quorvel知识库列表格式异常")
  return recordsOf(answer).flatMap((row) => {
    const id = firstText(row["id"])
    const type = optionalText(row["type"])
    if (!id || row["deleted"] || type === "temporary") return []
    const [name, role, description] = [row["name"], row["role"], row["description"]].map(optionalText)
    const doc_count = typeof row["doc_count"] === "number" ? row["doc_count"] : undefined
    return { id, ...withoutAbsent({ name, type, role, description, doc_count }) }
  })
}

/** Returns the uploaded files that belong to no knowledge base. */
export async function files(cloud: Cloud, options?: CallOptions) {
  const answer = await request(cloud, "POST", "/knowledgebase/temporary/list", { ...options, payload: {} })
  return recordsOf(resourceRows(answer, "data", "items", "files")).flatMap((row) => {
    const id = firstText(row["id"])
    return id ? { ...row, id } : []
  })
}

export async function documents(cloud: Cloud, target: DirectoryTarget, options?: CallOptions): Promise<Directory> {
  const { kb_id, folder_id, page = 1 } = target
  const payload = { kb_id, ...(folder_id && { folder_id }), page, page_size: DIRECTORY_PAGE_SIZE }
  return directoryOf(await request(cloud, "POST", "/knowledgebase/doc/list", { ...options, payload }))
}

/** Reads a folder's page. If the answer is a plain list, it is the folder's whole content. */
export function directoryOf(answer: unknown): Directory {
  const { data, total, folders } = Array.isArray(answer) ? { data: answer } : recordOf(answer)
  if (!Array.isArray(data)) throw new Error("知识库目录格式异常，未读取正文")
  return { data: recordsOf(data), total: typeof total === "number" ? total : data.length, folders: recordsOf(folders) }
}

/** Checks the id of a knowledge base, a folder, a document or an upload. */
export function isResourceID(id: unknown) {
  const { length } = textOf(id)
  return length >= 1 && length <= 160
}

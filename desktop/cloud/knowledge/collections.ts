// The account's knowledge bases, and what lies in them.

import { type JsonRecord, withoutAbsent } from "#common/json.ts"
import { firstText, recordOf, recordsOf, resourceRows, textOf } from "#desktop/cloud/answer.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { request } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export interface KnowledgeBase {
  id: string
  name?: string
  type?: string
  role?: string
  description?: string
  /** How many documents it holds, where the service tells. */
  doc_count?: number
}

/** One folder's page. Without a folder, that of the root. */
export interface DirectoryTarget {
  kb_id: string
  folder_id?: string | undefined
  /** Counts from 1. */
  page?: number | undefined
}

/** The rows stand as the service gives them. */
interface Directory {
  data: JsonRecord[]
  /** Of the folder's documents. */
  total: number
  /** All that the knowledge base has. */
  folders: JsonRecord[]
}

export const DIRECTORY_PAGE_SIZE = 50

export async function knowledge(cloud: Cloud, options?: CallOptions): Promise<KnowledgeBase[]> {
  const answer = await request(cloud, "POST", "/knowledgebase/list", { ...options, payload: {} })
  if (!Array.isArray(answer)) throw new Error("Quorvel知识库列表格式异常")
  return recordsOf(answer).flatMap((row) => {
    const [id, type] = [firstText(row["id"]), textOf(row["type"])]
    if (!id || row["deleted"] || type === "temporary") return []
    const [name, role, description] = [row["name"], row["role"], row["description"]].map(textOf)
    const doc_count = typeof row["doc_count"] === "number" ? row["doc_count"] : undefined
    return { id, ...withoutAbsent({ name, type, role, description, doc_count }) }
  })
}

/** The uploaded files that belong to no knowledge base. */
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

/** A bare list is a folder's whole content. */
export function directoryOf(answer: unknown): Directory {
  const { data, total, folders } = Array.isArray(answer) ? { data: answer } : recordOf(answer)
  if (!Array.isArray(data)) throw new Error("知识库目录格式异常，未读取正文")
  return { data: recordsOf(data), total: typeof total === "number" ? total : data.length, folders: recordsOf(folders) }
}

/** Of a knowledge base, a folder, a file or an upload. */
export function isResourceID(id: unknown) {
  const { length } = textOf(id) ?? ""
  return length >= 1 && length <= 160
}

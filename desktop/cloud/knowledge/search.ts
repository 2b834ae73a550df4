// Searches the account's knowledge bases for passages and for documents.

import type { KnowledgeHit, KnowledgeQuery, KnowledgeSnippet } from "#common/cloud/knowledge.ts"
import { type JsonRecord, listOf, optionalText, recordOf, withoutAbsent } from "#common/json.ts"
import { firstText, isIntegerBetween, isPositiveInteger, recordsOf } from "#desktop/cloud/answer.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { knowledge } from "#desktop/cloud/knowledge/collections.ts"
import { request } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface PassageQuery {
  query: string
  collections: readonly string[]
  /** From 1 to 20, by default 6. */
  limit?: number | undefined
  /** Limits the search to these documents. */
  identifiers?: readonly string[] | undefined
}

/** The service's answer. Only these fields are known. */
type Findings = JsonRecord & { items: JsonRecord[] }

export const FIND_PAGE_SIZE = 20

const MAX_TEXT_LENGTH = 1000
const MAX_COLLECTIONS = 1000
const MAX_IDENTIFIERS = 10
const MAX_SNIPPETS = 3
/**
 * Set after the caller's options in the call, so these timeouts take precedence over one given
 * there.
 */
const SEARCH_TIMEOUT_MS = 90_000
const FIND_TIMEOUT_MS = 60_000

/** Finds passages. Each has the name of its knowledge base. */
export async function search(
  cloud: Cloud,
  { query, collections, limit = 6, identifiers = [] }: PassageQuery,
  options?: CallOptions
): Promise<Findings & { total: number }> {
  // The identifiers obey the same rule as the query: not blank, and at most 1000 characters.
  if (identifiers.length > MAX_IDENTIFIERS || !identifiers.every(isSearchText))
    throw new Error("一次最多限定 10 篇文献，identifier 须来自检索结果")
  if (!isSearchText(query) || !isScope(collections) || !isIntegerBetween(limit, 1, 20))
    throw new Error("请输入检索词、明确的知识库 ID 和 1–20 条结果上限")
  // This also checks access, so it has to come before the search request.
  const names = await namesOf(cloud, collections, options)
  const payload = {
    query,
    collection_ids: [...new Set(collections)],
    filters: identifiers.length > 0 ? { identifier: identifiers } : {},
    page_size: limit,
    search_preference: "hybrid",
    journal_tier: "none",
    journal_preset_ids: [],
    source: "kestrune"
  }
  const call = { ...options, payload, timeoutMs: SEARCH_TIMEOUT_MS }
  const answer = findingsOf(await request(cloud, "POST", "/search/precise/chunks", call))
  // An item may lack its collection. It can be inferred only if a single id was passed, and the
  // count includes duplicates: the same id given twice infers nothing.
  const onlyCollection = collections.length === 1 ? collections[0] : undefined
  // The service may return more than was asked for. An item whose knowledge base has an empty name
  // is passed on without `kb_name`.
  const items = answer.items.slice(0, limit).map((item) => {
    const kb_name = names.get(optionalText(item["collection_id"]) ?? onlyCollection ?? "")
    return kb_name ? { ...item, kb_name } : item
  })
  const { total } = answer
  // Without a numeric total, the items are counted before the cut: three items with a limit of 2
  // give a total of 3.
  return { ...answer, items, total: typeof total === "number" ? total : answer.items.length }
}

/** Finds documents, and returns one page of them. */
export async function find(
  cloud: Cloud,
  { query, collections, page, since, types = [] }: KnowledgeQuery,
  options?: CallOptions
): Promise<Findings> {
  // Trimmed before the check, so surrounding spaces don't count towards the length and aren't
  // sent.
  const words = query.trim()
  if (!isSearchText(words) || !isScope(collections) || !isIntegerBetween(page, 1, 50))
    throw new Error("请输入检索词并选择检索范围")
  // The names aren't needed here. The call is made because it throws if a knowledge base isn't the
  // account's.
  await namesOf(cloud, collections, options)
  // The filters for year and type are left out unless they are given, so an empty list of types
  // doesn't restrict the search.
  const payload = {
    query: words,
    collection_ids: [...new Set(collections)],
    filters: { ...(since && { publish_year: { gte: since } }), ...(types.length > 0 && { doc_type: types }) },
    page,
    page_size: FIND_PAGE_SIZE,
    search_mode: "all",
    source: "desktop_knowledge_panel"
  }
  return findingsOf(
    await request(cloud, "POST", "/search/precise", { ...options, payload, timeoutMs: FIND_TIMEOUT_MS })
  )
}

/**
 * Turns a raw row into a hit, whatever fields are missing. Texts fall back to other fields or to
 * an empty string, `year` is left out unless it is a number, and the two flags appear only for an
 * exact `true` or `false`.
 */
export function resourceHit(item: JsonRecord): KnowledgeHit {
  const highlight = recordOf(item["highlight"])
  const text = (...names: string[]) => firstText(...names.map((name) => item[name]))
  const year = item["publish_year"]
  return {
    identifier: text("identifier"),
    title: text("title", "doc_name", "identifier"),
    ...(item["title_is_file_name"] === true && { isFileName: true }),
    ...(item["is_pdf"] === false && { isPdf: false }),
    marked: textsOf(highlight["title"])[0] ?? "",
    snippets: snippetsOf(highlight),
    authors: textsOf(item["author"]),
    journal: text("journal"),
    publisher: text("publisher"),
    ...withoutAbsent({ year: typeof year === "number" ? year : undefined }),
    types: textsOf(item["doc_type"]),
    collection: text("collection_id"),
    ...publicationOf(item)
  }
}

function snippetsOf({ content, pages }: JsonRecord) {
  const snippets = [content].flat().flatMap<KnowledgeSnippet>((value, index) => {
    // The page is looked up by the original position, before blank contents are dropped. For
    // contents "a", " ", "b" and pages 1, 2, 3, the snippet "b" gets page 3.
    const page = listOf(pages)[index]
    return textsOf(value).map((text) => ({ text, page: isPositiveInteger(page) ? page : undefined }))
  })
  // Cut only now, so that blank contents don't use up the three places.
  return snippets.slice(0, MAX_SNIPPETS)
}

/** Returns the position of a work in its journal. */
export function publicationOf(row: JsonRecord) {
  const start = firstText(row["start_page"])
  const end = firstText(row["end_page"])
  // Pages 3 and 9 give "3-9", and 3 alone gives "3". An end without a start gives an empty string.
  return {
    doi: firstText(row["doi"]),
    volume: firstText(row["volume"]),
    issue: firstText(row["issue"]),
    pages: start && end ? `${start}-${end}` : start
  }
}

/** Returns the names of the knowledge bases by id. Throws if one of them is not the account's. */
async function namesOf(cloud: Cloud, collections: readonly string[], options?: CallOptions) {
  // Membership is tested by key and not by name, because a knowledge base with an empty name is
  // valid.
  const names = new Map((await knowledge(cloud, options)).map(({ id, name }) => [id, name]))
  if (!collections.every((id) => names.has(id))) throw new Error("所选知识库不存在或当前账号无权访问")
  return names
}

function findingsOf(answer: unknown): Findings {
  const record = recordOf(answer)
  // An answer without a list is a failure and must not look like a search without results.
  if (!Array.isArray(record["items"])) throw new Error("Quorvel检索结果格式异常")
  return { ...record, items: recordsOf(record["items"]) }
}

const isSearchText = (text: string) => text.trim() !== "" && text.length <= MAX_TEXT_LENGTH

/**
 * Duplicates count towards the maximum, since they are removed only when the payload is built.
 */
const isScope = ({ length }: readonly string[]) => length >= 1 && length <= MAX_COLLECTIONS

/** Returns the non-blank strings of a value or a list. */
const textsOf = (value: unknown) => [value].flat().flatMap((each) => (optionalText(each)?.trim() ? [String(each)] : []))

// Searches passages in the user's knowledge bases, and reads the text of documents.

import * as z from "zod/mini"
import { FILE_LIMIT } from "#common/cloud/knowledge.ts"
import { type JsonRecord, optionalText } from "#common/json.ts"
import { toolFailure } from "#common/tool/tool-failure.ts"
import { citable, CITING } from "#desktop/cloud/knowledge/citation.ts"
import { DIRECTORY_PAGE_SIZE, type DirectoryTarget } from "#desktop/cloud/knowledge/collections.ts"
import { mayPreview } from "#desktop/cloud/knowledge/content.ts"
import { selectedBases } from "#desktop/plugin/tool/knowledge/library.ts"
import { askToRead, tool, type ToolScope } from "#desktop/plugin/tool/tool.ts"

/**
 * At least one id, and no more than the limit that the description of content states.
 */
const IDs = z.array(z.string()).check(z.minLength(1), z.maxLength(FILE_LIMIT))
const Count = z.int().check(z.minimum(1))

/**
 * byWords changes only the description that the model reads; the call itself is the same either
 * way.
 */
export const searchTool = ({ byWords }: { byWords: boolean }) =>
  tool({
    description: `Searches the user's knowledge bases for passages.${byWords ? " It compares words, not meaning: look for the words that the text itself would use, try synonyms, and both Chinese and English. Without quotes any of the words may be enough, so check that a passage really answers the question; a phrase in quotes must occur as it stands. total counts passages, not documents." : ""}
collection_ids: by default all that the user has selected. identifiers: only within these documents, by the identifier of earlier results, or by their doc_id if they have none. limit: up to 20 passages, by default 6.
${CITING} With its page, a passage is cited as [@cite, p. 2]. page counts the pages of the file: a document needs the number that is printed there.
A row with doc_id can be read on: quorvel_content with doc_ids [doc_id], kb_id its collection_id, and its offset.`,
    args: {
      query: z.string().check(z.trim(), z.minLength(1), z.maxLength(1000)),
      collection_ids: z.optional(z.array(z.string()).check(z.minLength(1))),
      identifiers: z.optional(IDs),
      limit: z.optional(Count.check(z.maximum(20)))
    },
    ask: ({ query }) => askToRead("knowledge:search", { query }),
    async call({ query, collection_ids: requestedIDs, identifiers, limit }, scope) {
      const { ids, isLost } = await selectedBases(scope)
      // One id outside the selection fails the whole search instead of being left out silently,
      // since the results would otherwise seem to cover it. This also comes first when nothing is
      // selected.
      if (requestedIDs?.some((id) => !ids.includes(id)))
        throw new Error(
          "用户没有选择这个知识库，或它不存在；可检索的知识库见 quorvel_knowledge 中 selected 为 true 的项"
        )
      const reason = isLost ? "保存的知识库选择已损坏，请用户在知识库面板中重新选择" : "用户没有选择任何知识库"
      // Answers with a message instead of searching with an empty list of collections. isLost
      // decides whether the user is said to have chosen nothing or to have to choose again.
      if (ids.length === 0) return { items: [], total: 0, message: `${reason}，未检索` }
      const { client, options } = scope
      return citable(await client.search({ query, collections: requestedIDs ?? ids, identifiers, limit }, options))
    }
  })

export const content = tool({
  description: `Reads the text of up to ${FILE_LIMIT} documents: with kb_id those of a knowledge base, without it uploaded files. A long text comes in parts: read on from next_offset. It doesn't say on which page a passage is: quorvel_search does. ${CITING}
folder_id: of a document that quorvel_documents lists in a folder. page: where it was listed; it is looked for if it has moved.`,
  args: {
    doc_ids: IDs,
    kb_id: z.optional(z.string()),
    folder_id: z.optional(z.string()),
    page: z.optional(Count),
    offset: z.optional(z.int().check(z.minimum(0)))
  },
  ask: ({ doc_ids, kb_id }) => askToRead("knowledge:read", { doc_ids, kb_id }),
  async call({ doc_ids, kb_id, folder_id, page, offset }, scope) {
    const { client, options } = scope
    const ids = [...new Set(doc_ids)]
    // Uploaded files belong to no listing, so folder_id and page are ignored here. An empty kb_id
    // takes this path too.
    if (!kb_id) return citable({ items: await client.content(ids, { offset }, options) })

    const found = await findListed(scope, ids, { kb_id, folder_id, page })
    // Rows that mayPreview rejects, or that have no id as text, aren't requested. They still get
    // an item below, with their status.
    const readable = found.rows.filter(mayPreview).flatMap(({ id }) => optionalText(id) ?? [])
    // Takes the page on which the documents were found, which may differ from the one the model
    // gave.
    const target = { kb_id, folder_id, page: found.page, offset }
    const texts = readable.length > 0 ? await client.content(readable, target, options) : []
    // Each row that was found gives one item: its text, or else its status and a message. The
    // title from the listing comes first, so a title that the text brings along replaces it.
    const items = found.rows.map(({ id, title, doc_name, status, message }) => ({
      title: title ?? doc_name ?? id,
      ...(texts.find((text) => text["id"] === id) ?? {
        id,
        kb_id,
        status,
        message: message ?? "这份文件没有可读的正文"
      })
    }))
    // findListed stops at the first page with a match. If A is on page 1 and B on page 3, this
    // call reads A and names B here; a further call with B alone gets to page 3.
    const unread = ids.filter((id) => !found.rows.some((row) => row["id"] === id))
    return citable({
      items,
      ...(unread.length > 0 && { not_read: unread, message: "not_read 中的文件请再次调用读取" })
    })
  }
})

/**
 * Finds a listing page that contains any of the documents, and returns their rows. New documents move older ones to
 * later pages.
 */
async function findListed({ client, options }: ToolScope, ids: readonly string[], target: DirectoryTarget) {
  async function findOnPage(page: number) {
    const { data, total } = await client.documents({ ...target, page }, options)
    const rows = data.filter(({ id }: JsonRecord) => ids.some((asked) => asked === id))
    // With 20 on a page and a total of 45, page 3 is the last, because 60 >= 45. An empty page
    // also counts as the last, so the search ends even if the total is too high.
    return { page, rows, isLast: data.length === 0 || page * DIRECTORY_PAGE_SIZE >= total }
  }
  // Tries the given page first, then goes through the list from page 1. For a document that has
  // moved from page 3 to 4, it reads pages 3, 1, 2, 3 and 4.
  let found = await findOnPage(target.page ?? 1)
  if (found.rows.length === 0 && found.page > 1) found = await findOnPage(1)
  while (found.rows.length === 0 && !found.isLast) found = await findOnPage(found.page + 1)
  if (found.rows.length > 0) return found
  throw toolFailure("notFound", "这个知识库里没有这些文件；请先用 quorvel_documents 确认编号，不要猜测")
}

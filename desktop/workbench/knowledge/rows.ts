// Converts rows of the service for the pages.

import type {
  KnowledgeCollection,
  KnowledgeDocument,
  KnowledgeFolder,
  KnowledgeMarketItem
} from "#common/cloud/knowledge.ts"
import { type JsonRecord, withoutAbsent } from "#common/json.ts"
import { firstText } from "#desktop/cloud/answer.ts"
import type { KnowledgeBase } from "#desktop/cloud/knowledge/collections.ts"
import { mayPreview } from "#desktop/cloud/knowledge/content.ts"
import { publicationOf } from "#desktop/cloud/knowledge/search.ts"
import { translateLocalMessage } from "#desktop/workbench/translate-local-message.ts"

/**
 * An empty name falls back to the ID, and a type other than "public" counts as the user's own. A
 * missing count is left out and not shown as 0.
 */
export const collectionOf = ({
  id,
  name,
  type,
  description = "",
  doc_count: documents
}: KnowledgeBase): KnowledgeCollection => ({
  id,
  name: translateLocalMessage(name || id),
  kind: type === "public" ? "public" : "mine",
  description,
  ...withoutAbsent({ documents })
})

/**
 * The service names files by different fields; the ID, which is required here, is the last resort.
 */
export const fileOf = ({ id, file_name, doc_name, name }: JsonRecord & { id: string }) => ({
  id,
  name: firstText(file_name, doc_name, name, id)
})

/**
 * A folder at the root can come with an empty parent, which is removed: a parent of "" gives no
 * "parent" property at all.
 */
export const folderOf = ({ id, name, folder_name, parent_id, parent_folder_id }: JsonRecord): KnowledgeFolder => ({
  id: firstText(id),
  name: firstText(name, folder_name, id),
  ...withoutAbsent({ parent: firstText(parent_id, parent_folder_id) || undefined })
})

/** The properties that documents in the market have too. */
export const marketDocumentOf = ({ id, title, doc_name, name, author, publish_year: year }: JsonRecord) => ({
  id: firstText(id),
  name: firstText(title, doc_name, name, id),
  authors: Array.isArray(author) ? author.filter((each) => typeof each === "string") : [],
  ...(typeof year === "number" && { year })
})

/** The states by their names in the service. */
const STATES = new Map<unknown, KnowledgeDocument["state"]>([
  ["queued", "waiting"],
  ["processing", "waiting"],
  ["failed", "failed"]
])

/**
 * Flags appear when the service states them: a row without "is_pdf" gets no "isPdf", which differs
 * from false. "queued" becomes "waiting", and a status that STATES doesn't list leaves the state
 * out. The order of the spreads matters, because later properties replace earlier ones of the same
 * name.
 */
export const documentOf = (row: JsonRecord): KnowledgeDocument => ({
  ...marketDocumentOf(row),
  ...(row["title_is_file_name"] === true && { isFileName: true }),
  ...(row["is_pdf"] === false && { isPdf: false }),
  journal: firstText(row["journal"]),
  publisher: firstText(row["publisher"]),
  ...publicationOf(row),
  description: firstText(row["description"]),
  ...withoutAbsent({ state: STATES.get(row["status"]) }),
  message: translateLocalMessage(firstText(row["message"])),
  preview: mayPreview(row),
  download: Array.isArray(row["access"]) && row["access"].includes("download")
})

export function marketItem(row: JsonRecord): KnowledgeMarketItem {
  // A rating is dropped if its count is exactly 0; with no count at all it is kept.
  const { average_rating: rating, rating_count: ratings } = row
  // Upgraded first, so that an "http:" cover passes the HTTPS test below, while other schemes give
  // an empty cover. Of the permissions, "viewable" holds unless denied, but "downloadable" must be
  // granted.
  const cover = firstText(row["cover"]).replace(/^http:/, "https:")
  return {
    id: firstText(row["id"]),
    name: firstText(row["name"], row["id"]),
    description: firstText(row["description"]),
    // Old rows contain the picture as a data URL.
    cover: cover.startsWith("https://") ? cover : "",
    owner: firstText(row["owner_name"]),
    docs: countOf(row["doc_count"]),
    subscribers: countOf(row["subscriber_count"]),
    ...(typeof rating === "number" && ratings !== 0 && { rating }),
    owned: row["owned"] === true,
    pinned: row["pinned"] === true,
    viewable: row["viewable"] !== false,
    downloadable: row["downloadable"] === true,
    certified: row["publisher_is_certified"] === true
  }
}

/**
 * Missing or non-numeric counts become 0, so the page can show them directly.
 */
const countOf = (value: unknown) => (typeof value === "number" ? value : 0)

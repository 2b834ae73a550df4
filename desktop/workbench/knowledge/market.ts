// Lists and browses published knowledge bases.

import {
  type KnowledgeMarketListing,
  type KnowledgeMarketPage,
  MARKET_ORDERS,
  type MarketOrder
} from "#common/cloud/knowledge.ts"
import { recordOf } from "#common/json.ts"
import { isIntegerBetween, recordsOf, resourceRows } from "#desktop/cloud/answer.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { DIRECTORY_PAGE_SIZE, directoryOf, isResourceID } from "#desktop/cloud/knowledge/collections.ts"
import { folderOf, marketDocumentOf, marketItem } from "#desktop/workbench/knowledge/rows.ts"

/**
 * Sent to the service and also used to work out the number of pages, so both stay in step.
 */
const PAGE_SIZE = 24

export async function listMarket(
  client: QuorvelClient,
  page: number,
  order: MarketOrder
): Promise<KnowledgeMarketPage> {
  // The arguments come from a page, so they are checked at run time before anything is sent.
  if (!isIntegerBetween(page, 1, 1000) || !MARKET_ORDERS.includes(order)) throw new Error("Invalid market page")
  const query = new URLSearchParams({
    page: String(page),
    page_size: String(PAGE_SIZE),
    order_by: order,
    order_desc: "true"
  })
  const answer = recordOf(await client.request("GET", `/subscription/list?${query}`))
  // Rows without a status count as approved. Filtering happens after the fetch, so a page can hold
  // fewer than 24 items.
  const items = recordsOf(resourceRows(answer, "items"))
    .filter(({ status }) => (status ?? "approved") === "approved")
    .map(marketItem)
  // Without a total from the service, the items left on this page are counted.
  const total = typeof answer["total"] === "number" ? answer["total"] : items.length
  // A total of 49 gives ceil(49 / 24) = 3 pages.
  const pages = typeof answer["total_pages"] === "number" ? answer["total_pages"] : Math.ceil(total / PAGE_SIZE)
  return { items, page, total, pages }
}

export async function browseMarket(
  client: QuorvelClient,
  kb_id: string,
  folder_id?: string,
  page = 1
): Promise<KnowledgeMarketListing> {
  // An empty folder ID passes and means the root, as the choice of route below tests it the same
  // way.
  if (!isResourceID(kb_id) || (folder_id && !isResourceID(folder_id)) || !isIntegerBetween(page, 1, 10_000))
    throw new Error("Invalid market directory")
  const browse = (route: string, payload: object) =>
    client.request("POST", `/subscription/browse/${route}`, { payload: { kb_id, ...payload } })
  // Both requests run at once, and if either fails, the whole listing fails.
  const [folders, documents] = await Promise.all([
    browse("folders", {}),
    // The service returns all documents of a folder at once.
    folder_id ? browse("docs-folder", { folder_id }) : browse("docs-root", { page, page_size: DIRECTORY_PAGE_SIZE })
  ])
  // Accepts a bare array as well as an object with "data" and "total".
  const { data, total } = directoryOf(documents)
  return {
    folders: recordsOf(resourceRows(folders, "folders", "data")).map(folderOf),
    documents: data.map(marketDocumentOf),
    total
  }
}

// The knowledge base operations of `api.quorvel`.

import type { DesktopResult as Result } from "#common/bridge/result.ts"
import { request } from "#common/bridge/row.ts"
import type {
  KnowledgeContent,
  KnowledgeFindings,
  KnowledgeLibrary,
  KnowledgeListing,
  KnowledgeMarketListing,
  KnowledgeMarketPage,
  KnowledgeOriginal,
  KnowledgeQuery,
  KnowledgeSelection,
  KnowledgeUpload,
  MarketOrder,
  ResourceProgress
} from "#common/cloud/knowledge.ts"

export const KNOWLEDGE_REQUESTS = {
  "quorvel.resources.library": request<() => Result<KnowledgeLibrary>>("quorvel-knowledge-library"),
  /** Returns the selection as it was saved. */
  "quorvel.resources.select":
    request<(selection: KnowledgeSelection) => Result<KnowledgeSelection>>("quorvel-knowledge-select"),
  "quorvel.resources.find": request<(query: KnowledgeQuery) => Result<KnowledgeFindings>>("quorvel-knowledge-find"),
  "quorvel.resources.browse":
    request<(collection: string, folder: string | undefined, page: number) => Result<KnowledgeListing>>(
      "quorvel-knowledge-browse"
    ),
  /** Returns the beginning of the parsed text. `page` is the page of the listing that contains the document. */
  "quorvel.resources.read":
    request<
      (collection: string, document: string, folder: string | undefined, page: number) => Result<KnowledgeContent>
    >("quorvel-knowledge-read"),
  /** Returns no `pdf` if the source is another kind of file. */
  "quorvel.resources.original":
    request<(target: KnowledgeOriginal) => Result<{ pdf?: Uint8Array<ArrayBuffer> }>>("quorvel-knowledge-original"),
  /** Only available with local services. The text of the paper is extracted afterwards. */
  "quorvel.resources.add":
    request<(collection: string, file: KnowledgeUpload) => Result<void>>("quorvel-knowledge-add"),
  /** Deletes the document permanently. Only available with local services. */
  "quorvel.resources.remove": request<(document: string) => Result<void>>("quorvel-knowledge-remove"),
  "quorvel.resources.progress":
    request<(uploads: readonly string[]) => Result<ResourceProgress[]>>("quorvel-knowledge-progress"),

  "quorvel.market.list":
    request<(page: number, order: MarketOrder) => Result<KnowledgeMarketPage>>("quorvel-market-list"),
  "quorvel.market.browse":
    request<(collection: string, folder?: string, page?: number) => Result<KnowledgeMarketListing>>(
      "quorvel-market-browse"
    )
}

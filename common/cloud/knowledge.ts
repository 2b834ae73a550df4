// What the knowledge panel, the agent's scope and the composer show of the account's knowledge bases.

export interface KnowledgeLibrary {
  knowledge: KnowledgeCollection[]
  /** The uploaded files, which belong to no collection. */
  files: { id: string; name?: string }[]
  selection: KnowledgeSelection
}

export interface KnowledgeCollection {
  id: string
  name: string
  /** The account's own, or one that is shared with it and can only be searched. */
  kind: "mine" | "public"
  description: string
  /** How many it holds, where the service tells. */
  documents?: number
}

/** The most files that a selection, a reading or (unless the account's quota says otherwise) an upload takes. */
export const FILE_LIMIT = 10

/** The extensions of what the library on this computer reads. A cloud takes fewer. */
export const LIBRARY_FORMATS = ["pdf", "docx", "doc", "pptx", "ppt", "xlsx", "xls", "txt", "md"] as const

/** What the agent may search. */
export interface KnowledgeSelection {
  collections: string[]
  /** The chosen files, which count in both modes. */
  documents: string[]
  /** Every collection, also those that are added later. */
  auto: boolean
  /** What had been saved is damaged, and nothing is chosen until the user chooses again. */
  isLost?: true
}

export interface KnowledgeQuery {
  query: string
  collections: string[]
  /** Counts from 1 to 50. */
  page: number
  /** The earliest year of publication. */
  since?: number | undefined
  types?: string[] | undefined
}

export interface KnowledgeFindings {
  hits: KnowledgeHit[]
  total: number
  page: number
  pages: number
  /** Why there may be more than was found, in the service's words. Empty when there is no such reason. */
  message: string
}

export interface KnowledgeHit {
  identifier: string
  /** May carry markup, as `marked` and `snippets` do. */
  title: string
  /** The file declares no title, so its name stands in. */
  isFileName?: true
  marked: string
  snippets: string[]
  authors: string[]
  journal: string
  publisher: string
  year?: number
  types: string[]
  /** The id of its collection, or empty. */
  collection: string
  doi: string
  volume: string
  issue: string
  pages: string
}

export interface KnowledgeListing {
  /** The whole tree. */
  folders: KnowledgeFolder[]
  /** Of one folder and page. */
  documents: KnowledgeDocument[]
  total: number
}

export interface KnowledgeFolder {
  id: string
  name: string
  /** Absent or empty at the root. */
  parent?: string
}

export interface KnowledgeDocument {
  id: string
  /** The title. */
  name: string
  /** The file declares none, so its own name stands in. */
  isFileName?: true
  authors: string[]
  year?: number
  journal: string
  publisher: string
  volume?: string
  issue?: string
  pages?: string
  doi?: string
  description: string
  /** Absent once its text can be searched. */
  state?: "waiting" | "failed"
  /** Why it has failed, or what of it can't be found, in the service's words. Else empty. */
  message: string
  /** Whether its parsed text may be read. */
  preview: boolean
  /** Whether its source file may be fetched. */
  download: boolean
}

export interface KnowledgeContent {
  content: string
  /** The text goes on. */
  truncated: boolean
}

export interface KnowledgeUpload {
  name: string
  bytes: Uint8Array<ArrayBuffer>
}

export type KnowledgeOriginal = { identifier: string } | { kb: string; doc: string }

/** The state of one upload into a knowledge base. */
export interface ResourceProgress {
  id: string
  name: string
  /** In capitals. "UNKNOWN" when the service knows no such upload. */
  status: string
  /** From 0 to 100. */
  progress: number
  message: string
}

export interface KnowledgeMarketPage {
  items: KnowledgeMarketItem[]
  page: number
  total: number
  pages: number
}

export interface KnowledgeMarketItem {
  id: string
  name: string
  description: string
  /** An https address, or empty. */
  cover: string
  owner: string
  docs: number
  subscribers: number
  /** Absent when nobody has rated it. */
  rating?: number
  owned: boolean
  pinned: boolean
  viewable: boolean
  downloadable: boolean
  certified: boolean
}

/** The order is always descending. */
export const MARKET_ORDERS = ["subscriber_count", "average_rating", "doc_count", "created_at"] as const
export type MarketOrder = (typeof MARKET_ORDERS)[number]

export interface KnowledgeMarketListing extends Pick<KnowledgeListing, "folders" | "total"> {
  documents: Pick<KnowledgeDocument, "id" | "name" | "authors" | "year">[]
}

// Data of the account's knowledge bases, for the knowledge panel, the agent's scope and the message box.

import { documentExtensions } from "#common/document/format.ts"

export interface KnowledgeLibrary {
  knowledge: KnowledgeCollection[]
  /** The uploaded files that belong to no collection. */
  files: { id: string; name?: string }[]
  selection: KnowledgeSelection
}

export interface KnowledgeCollection {
  id: string
  name: string
  /** "mine" belongs to the account. "public" is shared with it, and can only be searched. */
  kind: "mine" | "public"
  description: string
  /** The number of documents, if the service provides it. */
  documents?: number
}

/** The maximum number of files in a selection or a reading, and in an upload unless the account has another quota. */
export const FILE_LIMIT = 10

/** The file types that the local library can read. A cloud supports fewer. */
export const LIBRARY_FORMATS: readonly string[] = [...documentExtensions, "txt", "md"]

/** The collections and files that the agent may search. */
export interface KnowledgeSelection {
  collections: string[]
  /** The selected files. They are searched whatever `auto` is. */
  documents: string[]
  /** Searches all collections, including those that are added later. */
  auto: boolean
  /** The saved selection was damaged. Nothing is selected until the user selects something again. */
  isLost?: true
}

export interface KnowledgeQuery {
  query: string
  collections: string[]
  /** From 1 to 50. */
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
  /** The service's message if there may be more results than it has found, or an empty text. */
  message: string
}

export interface KnowledgeHit {
  identifier: string
  /** May contain markup, like `marked` and the snippets. */
  title: string
  /** The file has no title, so this is its name. */
  isFileName?: true
  /** The original file has another format, and can't be shown. */
  isPdf?: false
  marked: string
  snippets: KnowledgeSnippet[]
  authors: string[]
  journal: string
  publisher: string
  year?: number
  types: string[]
  /** The id of the collection, or an empty text. */
  collection: string
  doi: string
  volume: string
  issue: string
  pages: string
}

/** A part of a document's text. */
export interface KnowledgeSnippet {
  /** May contain highlighting tags. */
  text: string
  /** The page in the original file, counting from 1. Undefined if unknown. */
  page?: number | undefined
}

export interface KnowledgeListing {
  /** All folders of the collection. */
  folders: KnowledgeFolder[]
  /** The documents of one page of one folder. */
  documents: KnowledgeDocument[]
  total: number
}

export interface KnowledgeFolder {
  id: string
  name: string
  /** Absent or empty for a folder at the root. */
  parent?: string
}

export interface KnowledgeDocument {
  id: string
  /** The title. */
  name: string
  /** The file has no title, so `name` is its file name. */
  isFileName?: true
  /** The original file has another format, and can't be shown. */
  isPdf?: false
  authors: string[]
  year?: number
  journal: string
  publisher: string
  volume?: string
  issue?: string
  pages?: string
  doi?: string
  description: string
  /** Absent if the text can be searched. */
  state?: "waiting" | "failed"
  /** The service's message about a failure or about text that can't be searched, or an empty text. */
  message: string
  /** Whether the extracted text may be read. */
  preview: boolean
  /** Whether the original file may be downloaded. */
  download: boolean
}

export interface KnowledgeContent {
  content: string
  /** Whether the text continues after `content`. */
  truncated: boolean
}

export interface KnowledgeUpload {
  name: string
  bytes: Uint8Array<ArrayBuffer>
}

export type KnowledgeOriginal = { identifier: string } | { kb: string; doc: string }

/** The state of an upload to a knowledge base. */
export interface ResourceProgress {
  id: string
  name: string
  /** In capital letters. "UNKNOWN" if the service doesn't know the upload. */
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
  /** An https address, or an empty text. */
  cover: string
  owner: string
  docs: number
  subscribers: number
  /** Absent without any ratings. */
  rating?: number
  owned: boolean
  pinned: boolean
  viewable: boolean
  downloadable: boolean
  certified: boolean
}

/** The keys to sort by, always in descending order. */
export const MARKET_ORDERS = ["subscriber_count", "average_rating", "doc_count", "created_at"] as const
export type MarketOrder = (typeof MARKET_ORDERS)[number]

export interface KnowledgeMarketListing extends Pick<KnowledgeListing, "folders" | "total"> {
  documents: Pick<KnowledgeDocument, "id" | "name" | "authors" | "year">[]
}

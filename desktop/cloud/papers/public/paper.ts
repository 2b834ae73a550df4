export interface PublicQuery {
  query: string
  /** Set if the query is nothing but a title. */
  title?: string | undefined
  limit: number
  from_year?: number | undefined
  to_year?: number | undefined
}

export interface FoundPapers {
  rows: PaperRow[]
  /**
   * The words and quoted phrases that PubMed doesn't know. It has searched without the words, and for each word of a
   * phrase.
   */
  not_found?: string[]
}

export interface PaperRow {
  /** The address of the paper's web page. */
  id: string
  title: string
  year?: number
  abstract?: string
  source: "arxiv" | "pubmed"
  venue?: string
  doi?: string
  authors: string[]
}

/** Publishers write it before the title of a paper that no longer counts. */
export const RETRACTION_PREFIX = /^(?:retracted|withdrawn)(?: article)?:\s*/i

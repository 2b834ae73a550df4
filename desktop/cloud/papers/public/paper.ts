export interface PublicQuery {
  query: string
  /** When the query names just that. */
  title?: string | undefined
  limit: number
  from_year?: number | undefined
  to_year?: number | undefined
}

export interface PaperRow {
  /** The address of its page. */
  id: string
  title: string
  year?: number
  abstract?: string
  source: "arxiv" | "pubmed"
  venue?: string
  doi?: string
  authors: string[]
}

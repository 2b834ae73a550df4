// Asks arXiv and PubMed directly. No token and no cookie goes with it.

import { parseJson } from "#common/json.ts"
import { recordOf } from "#desktop/cloud/answer.ts"
import { arxivQuery, readArxiv } from "#desktop/cloud/papers/public/arxiv.ts"
import type { PaperRow, PublicQuery } from "#desktop/cloud/papers/public/paper.ts"
import { readPubmed } from "#desktop/cloud/papers/public/pubmed.ts"
import { publicPaperRequest } from "#desktop/cloud/papers/public/request.ts"
import type { PublicSource } from "#desktop/cloud/papers/query.ts"

const ARXIV = "https://export.arxiv.org/api/query"
const PUBMED = "https://eutils.ncbi.nlm.nih.gov/entrez/eutils"
const TOOL = "quorvel-desktop"

export const searchPublicPapers = (source: PublicSource, query: PublicQuery, signal?: AbortSignal) =>
  source === "arxiv" ? searchArxiv(query, signal) : searchPubmed(query, signal)

async function searchArxiv({ limit, title, ...query }: PublicQuery, signal?: AbortSignal) {
  const parameters = {
    search_query: arxivQuery(title ? { ...query, query: `ti:"${title.replaceAll('"', " ")}"` } : query),
    start: "0",
    max_results: String(limit),
    // The newest papers with such a title are seldom the one.
    sortBy: title ? "relevance" : "submittedDate",
    sortOrder: "descending"
  }
  return readArxiv(await publicPaperRequest(addressOf(ARXIV, parameters), signal))
}

async function searchPubmed(query: PublicQuery, signal?: AbortSignal): Promise<PaperRow[]> {
  const { title, limit, from_year, to_year } = query
  const range = (from_year ?? to_year) !== undefined && {
    datetype: "pdat",
    mindate: String(from_year ?? 1000),
    maxdate: String(to_year ?? new Date().getUTCFullYear())
  }
  const ask = async (route: string, parameters: Record<string, string>) => {
    const answer = parseJson(await publicPaperRequest(addressOf(`${PUBMED}/${route}`, parameters), signal))
    if (answer === undefined) throw new Error("PubMed 返回了无效 JSON，不能视为零命中")
    return recordOf(answer)
  }
  const found = await ask("esearch.fcgi", {
    db: "pubmed",
    term: title ?? query.query,
    retmode: "json",
    retmax: String(limit),
    sort: "pub_date",
    tool: TOOL,
    ...range
  })
  const { ERROR, errorlist, idlist: ids } = recordOf(found["esearchresult"])
  const isID = (id: unknown) => typeof id === "string" && /^\d+$/.test(id)
  if (found["error"] || ERROR || errorlist || !Array.isArray(ids) || ids.length > limit || !ids.every(isID))
    throw new Error("PubMed 检索回执异常，不能视为零命中")
  if (ids.length === 0) return []
  return readPubmed(await ask("esummary.fcgi", { db: "pubmed", id: ids.join(","), retmode: "json", tool: TOOL }), ids)
}

const addressOf = (base: string, parameters: Record<string, string>) => `${base}?${new URLSearchParams(parameters)}`

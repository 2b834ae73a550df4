// Searches arXiv and PubMed directly, without a token or cookies. Requests are spaced out as each service demands.

import { sleep } from "#common/client/event-stream.ts"
import { listOf, parseJson, recordOf } from "#common/json.ts"
import { arxivQuery, readArxiv } from "#desktop/cloud/papers/public/arxiv.ts"
import type { FoundPapers, PublicQuery } from "#desktop/cloud/papers/public/paper.ts"
import { readPubmed } from "#desktop/cloud/papers/public/pubmed.ts"
import type { PublicSource } from "#desktop/cloud/papers/query.ts"
import { bytesOf, discardBody } from "#desktop/cloud/request/stream.ts"

const ARXIV = "https://export.arxiv.org/api/query"
const PUBMED = "https://eutils.ncbi.nlm.nih.gov/entrez/eutils"
const TOOL = "quorvel-desktop"

const HEADERS = {
  "User-Agent": "Quorvel-Desktop/1.0 (academic metadata search)",
  Accept: "application/atom+xml, application/json"
}
/**
 * A host without an entry here gets DEFAULT_INTERVAL_MS, so the two PubMed requests of one search
 * start at least 400 ms apart.
 */
const INTERVALS_MS: Record<string, number> = { "export.arxiv.org": 3100 }
const DEFAULT_INTERVAL_MS = 400
/**
 * With 3100 ms between arXiv requests, ten made at the same moment wait up to 27,900 ms. An
 * eleventh would have to wait 31,000 ms and is refused.
 */
const MAX_WAIT_MS = 30_000
const MAX_BYTES = 2_000_000
/** NCBI redirects blocked addresses to this host. */
const MISUSE_HOST = "misuse.ncbi.nlm.nih.gov"

/** The time from which the next request to a host may start. */
const slots = new Map<string, number>()

export const searchPublicPapers = (source: PublicSource, query: PublicQuery, signal?: AbortSignal) =>
  source === "arxiv" ? searchArxiv(query, signal) : searchPubmed(query, signal)

async function searchArxiv({ limit, title, ...query }: PublicQuery, signal?: AbortSignal): Promise<FoundPapers> {
  // Quotation marks in the title become spaces, because one of them would end the ti:"…" phrase
  // early. The remaining fields, such as the years, reach arxivQuery with or without a title.
  const parameters = {
    search_query: arxivQuery(title ? { ...query, query: `ti:"${title.replaceAll('"', " ")}"` } : query),
    start: "0",
    max_results: String(limit),
    // For a title, the newest matches are seldom the right paper.
    sortBy: title ? "relevance" : "submittedDate",
    sortOrder: "descending"
  }
  return { rows: readArxiv(await publicPaperRequest(addressOf(ARXIV, parameters), signal)) }
}

/**
 * PubMed needs two requests: esearch finds the IDs, then esummary fetches the records for them.
 * Both go through publicPaperRequest, so the second waits for its own turn.
 */
async function searchPubmed(query: PublicQuery, signal?: AbortSignal): Promise<FoundPapers> {
  const { title, limit, from_year, to_year } = query
  // One given year is enough to set the range, and the other bound is filled in: from_year 2020
  // alone searches 2020 to the current UTC year, to_year 2010 alone searches 1000 to 2010. Without
  // either, this is false and adds nothing when spread.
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
    // Titles translated from other languages are in square brackets, which would name a field of the search.
    term: title?.replace(/[[\]]/g, " ") ?? query.query,
    retmode: "json",
    retmax: String(limit),
    sort: title ? "relevance" : "pub_date",
    tool: TOOL,
    ...range
  })
  const { ERROR, errorlist, warninglist, idlist: ids } = recordOf(found["esearchresult"])
  const { phrasesnotfound, fieldsnotfound } = recordOf(errorlist)
  const hasUnknownField = listOf(fieldsnotfound).length > 0
  const isID = (id: unknown) => typeof id === "string" && /^\d+$/.test(id)
  // A malformed answer must not look like an empty one, so a missing ID list fails here instead of
  // counting as no hits. The IDs must be digits because they are joined with commas into the next
  // request.
  if (found["error"] || ERROR || hasUnknownField || !Array.isArray(ids) || ids.length > limit || !ids.every(isID))
    throw new Error("PubMed 检索回执异常，不能视为零命中")
  // Phrases that PubMed didn't find don't fail the search. They are returned beside the rows, even
  // if other words had hits.
  const notFound = [...listOf(phrasesnotfound), ...listOf(recordOf(warninglist)["quotedphrasesnotfound"])].map(String)
  // Without IDs there is nothing to summarize, so the second request is skipped.
  if (ids.length === 0) return { rows: [], not_found: notFound }
  const summaries = await ask("esummary.fcgi", { db: "pubmed", id: ids.join(","), retmode: "json", tool: TOOL })
  return { rows: readPubmed(summaries, ids), not_found: notFound }
}

const addressOf = (base: string, parameters: Record<string, string>) => `${base}?${new URLSearchParams(parameters)}`

async function publicPaperRequest(address: string, signal?: AbortSignal) {
  signal?.throwIfAborted()
  await waitForTurn(new URL(address).hostname, signal)
  // With manual redirects a 3xx answer isn't followed but arrives as not ok, which lets refusalOf
  // examine its target.
  const init = { headers: HEADERS, credentials: "omit", redirect: "manual", signal: signal ?? null } as const
  const response = await fetch(address, init).catch((cause: unknown) => {
    // An abort also makes fetch reject. Throwing the signal's reason first keeps a cancellation
    // from being reported as a connection failure.
    signal?.throwIfAborted()
    throw new Error("无法连接公共学术来源，请检查网络后重试", { cause })
  })
  if (!response.ok) {
    discardBody(response)
    throw refusalOf(response, address)
  }
  if (!response.body) throw new Error("公共学术来源响应为空")
  return (await bytesOf(response, MAX_BYTES, "公共学术来源响应过大，请缩小范围")).toString()
}

/** Reserves the slot before waiting for it, so that concurrent requests stay in order. */
async function waitForTurn(host: string, signal?: AbortSignal) {
  // No await may come between reading the slot and setting it, or two calls could take the same
  // one. For two arXiv requests at time 0, the first starts at once and sets 3100, the second
  // waits 3100 ms and sets 6200.
  const now = Date.now()
  const waitMs = Math.max(0, (slots.get(host) ?? 0) - now)
  // Thrown before the slot is set, so a refused request doesn't delay later ones.
  if (waitMs > MAX_WAIT_MS) throw new Error("公共学术来源请求过密，请稍后按来源重试")
  slots.set(host, now + waitMs + (INTERVALS_MS[host] ?? DEFAULT_INTERVAL_MS))
  if (waitMs > 0) await sleep(waitMs, signal)
  signal?.throwIfAborted()
}

function refusalOf({ status, headers }: Response, address: string) {
  if (status < 300 || status > 399) return new Error(`公共学术来源 HTTP ${status}；未自动重试`)
  // A relative location is resolved against the requested address. An invalid one gives null
  // instead of throwing, and ends in the general redirect message.
  const target = URL.parse(headers.get("location") ?? "", address)
  return new Error(
    target?.hostname === MISUSE_HOST
      ? "当前网络 IP 被 NCBI 限制，PubMed 来源未完成；本轮不要换词重试此来源，请核对网络或稍后再试，未绕过限制"
      : "公共学术 API 返回重定向，未跟随，不能视为检索完成"
  )
}

// Searches papers in several sources at once. A source that fails is reported as failed, not as empty.

import { isRecord, parseJson } from "#common/json.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import {
  type PaperQuery,
  paperTitleQuery,
  PUBLIC_SOURCES,
  type PublicSource,
  readPaperQuery
} from "#desktop/cloud/papers/query.ts"
import { type PaperSourceResult, paperSourceResult } from "#desktop/cloud/papers/result.ts"
import { serverEvents } from "#desktop/cloud/request/events.ts"
import { download } from "#desktop/cloud/request/request.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface PaperFindings {
  /** Whether all sources have finished. */
  completed: boolean
  /** The results, in the order in which the sources were requested. */
  sources: PaperSourceResult[]
  filters: { from_year: number | undefined; to_year: number | undefined }
  /** Instructions for the model. */
  hint: string
}

/**
 * What one branch of the search yields: the backend request for all its sources, or a public
 * request for a single one. searchPapers merges these.
 */
type PartialFindings = Pick<PaperFindings, "completed" | "sources">

/**
 * Limits the whole search through the timer in searchPapers, and is also passed to the backend
 * download.
 */
const TIMEOUT_MS = 45_000
const HINT =
  "候选元数据不代表阅读全文；保留完整原题名、作者、年份、DOI 和来源，译名另列、语言未知不猜测。arXiv 是预印本，不视为同行评审论文。来源失败不是零命中，仅按失败来源续查，不自动重复全部检索。直接公共 API 不携带Quorvel凭据；主 Agent 对话仍按原规则计费。"

const MAX_BYTES = 2_000_000

export async function searchPapers(
  cloud: Cloud,
  input: Partial<PaperQuery>,
  { signal, userID }: CallOptions = {}
): Promise<PaperFindings> {
  const query = readPaperQuery(input)
  const { from_year, to_year } = query
  // A source named twice is searched once, at its first position: pubmed, arxiv, pubmed becomes
  // pubmed, arxiv.
  const requestedSources = [...new Set(query.sources)]
  const isPublic = (source: string): source is PublicSource => PUBLIC_SOURCES.some((name) => name === source)
  const backendSources = requestedSources.filter((source) => !isPublic(source))

  const limit = new AbortController()
  // The message of this error becomes the failure reason of the sources that are still running.
  // Those that have finished keep their results.
  const timer = setTimeout(() => limit.abort(new Error("论文检索超时，请核对来源状态")), TIMEOUT_MS)
  const searchSignal = signal ? AbortSignal.any([signal, limit.signal]) : limit.signal
  // Turns a rejection into a failed result for each of the given sources. Without it, Promise.all
  // would reject at the first failure and lose what the other sources found.
  const withFailureAsResult = (sources: string[], work: Promise<PartialFindings>) =>
    work.catch((error: unknown): PartialFindings => {
      const reason = error instanceof Error ? error.message : "来源检索失败，未自动重试"
      return { completed: false, sources: sources.map((name) => paperSourceResult(name, [], 0, query, reason)) }
    })
  try {
    // The backend sources share one request, while each public source has its own. All run at the
    // same time under searchSignal.
    const parts = await Promise.all([
      ...(backendSources.length > 0
        ? [
            withFailureAsResult(
              backendSources,
              searchBackend(cloud, query, backendSources, { signal: searchSignal, userID })
            )
          ]
        : []),
      ...requestedSources
        .filter(isPublic)
        .map((source) => withFailureAsResult([source], searchPublic(source, query, searchSignal)))
    ])
    // The caller's abort was caught above like any other failure, so it has to be thrown again
    // here. The time limit isn't part of this signal, and therefore still returns partial results.
    signal?.throwIfAborted()
    const found = parts.flatMap(({ sources }) => sources)
    // The parts list backend sources first, so the requested order is restored by looking up each
    // name.
    return {
      completed: parts.every(({ completed }) => completed),
      sources: requestedSources.flatMap((name) => found.find(({ source }) => source === name) ?? []),
      filters: { from_year, to_year },
      hint: HINT
    }
  } finally {
    // Otherwise the timer would stay pending for the rest of the 45 seconds after a quick search.
    clearTimeout(timer)
  }
}

async function searchBackend(cloud: Cloud, query: PaperQuery, sources: string[], options: CallOptions) {
  // A title query is sent without its marks, so 《X》 goes out as X. The unchanged query is still
  // passed to readPaperSearch, because paperSourceResult recognizes a title search by those marks
  // and then drops rows with other titles.
  const payload = { ...query, query: paperTitleQuery(query.query) ?? query.query, sources }
  const call = { ...options, payload, timeoutMs: TIMEOUT_MS }
  const response = await download(cloud, "POST", "/writing/papers/search_external", call)
  return readPaperSearch(response, sources, query, options.signal)
}

async function searchPublic(source: PublicSource, query: PaperQuery, signal: AbortSignal): Promise<PartialFindings> {
  // Imported late, so that the XML parser doesn't slow down the start.
  const { searchPublicPapers } = await import("#desktop/cloud/papers/public/search.ts")
  // The title is undefined for an ordinary query, which makes searchPublicPapers search by words.
  // What comes beside the rows, such as not_found, is added to the source's result below.
  const { rows, ...notes } = await searchPublicPapers(source, { ...query, title: paperTitleQuery(query.query) }, signal)
  return { completed: true, sources: [{ ...paperSourceResult(source, rows, query.limit, query), ...notes }] }
}

/** Reads the event stream in which the backend reports its sources one by one. */
async function readPaperSearch(response: Response, sources: string[], query: PaperQuery, signal?: AbortSignal) {
  if (!response.body || !response.headers.get("content-type")?.includes("text/event-stream")) {
    discardBody(response)
    throw new Error("论文检索未返回预期事件流")
  }
  // By source, so a later report from the same source replaces the earlier one.
  const results = new Map<string, PaperSourceResult>()
  let isDone = false
  const limits = { signal, maxBytes: MAX_BYTES, tooLarge: "论文检索响应过大，请缩小范围" }
  // Leaving this loop early, by break or by an error, runs the cleanup in serverEvents, which
  // cancels the body.
  for await (const { name, data } of serverEvents(response.body, limits)) {
    const event = parseJson(data)
    if (!isRecord(event)) throw new Error("论文检索事件格式异常")
    const { source, sources_run: finishedSources, results: rows, error } = event
    if (name === "error") throw new Error("论文检索流报告错误，请核对来源状态")
    if (name === "done") {
      // The end counts only if the backend lists all requested sources as run. Without such a list
      // the search stays incomplete.
      isDone = Array.isArray(finishedSources) && sources.every((each) => finishedSources.includes(each))
      // Stops reading, because the backend may keep the connection open.
      break
    }
    // Unknown event names and sources that weren't requested are skipped, so they can't raise
    // results.size.
    if (name !== "tier" || typeof source !== "string" || !sources.includes(source)) continue
    if (!Array.isArray(rows)) throw new Error("论文检索来源结果格式异常")
    results.set(source, paperSourceResult(source, rows, query.limit, query, error))
  }
  // Both conditions are needed: if two sources were run but only one reported rows, the size is 1,
  // the search is incomplete, and the silent source gets an error instead of an empty result.
  return {
    completed: isDone && results.size === sources.length,
    sources: sources.map((source) => results.get(source) ?? { source, items: [], error: "未收到来源结果" })
  }
}

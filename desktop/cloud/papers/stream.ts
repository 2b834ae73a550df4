// Reads the stream in which the backend reports one source after another.

import { isRecord, parseJson } from "#common/json.ts"
import type { PaperQuery } from "#desktop/cloud/papers/query.ts"
import { type PaperSourceResult, paperSourceResult } from "#desktop/cloud/papers/result.ts"
import { serverEvents } from "#desktop/cloud/request/events.ts"
import { discard } from "#desktop/cloud/request/stream.ts"

const MAX_BYTES = 2_000_000

export async function readPaperSearch(response: Response, sources: string[], query: PaperQuery, signal?: AbortSignal) {
  // An answer of another type, such as plain JSON, is refused before reading, since it would yield
  // no usable events.
  if (!response.body || !response.headers.get("content-type")?.includes("text/event-stream")) {
    discard(response)
    throw new Error("论文检索未返回预期事件流")
  }
  const results = new Map<string, PaperSourceResult>()
  // Stays false if the stream ends without a "done" event, so results that arrived are returned
  // but marked as incomplete.
  let isDone = false
  const limits = { signal, maxBytes: MAX_BYTES, tooLarge: "论文检索响应过大，请缩小范围" }
  for await (const { name, data } of serverEvents(response.body, limits)) {
    const event = parseJson(data)
    // One malformed event fails the whole stream, including sources that were already read.
    if (!isRecord(event)) throw new Error("论文检索事件格式异常")
    const { source, sources_run: run, results: rows, error } = event
    if (name === "error") throw new Error("论文检索流报告错误，请核对来源状态")
    if (name === "done") {
      isDone = Array.isArray(run) && sources.every((each) => run.includes(each))
      // The connection may stay open.
      break
    }
    if (name !== "tier" || typeof source !== "string" || !sources.includes(source)) continue
    if (!Array.isArray(rows)) throw new Error("论文检索来源结果格式异常")
    // The error is kept beside the rows, so a source can report some papers and a failure
    // together.
    results.set(source, paperSourceResult(source, rows, query.limit, query, error))
  }
  // Follows the order of the requested sources, not the order of arrival.
  return {
    completed: isDone && results.size === sources.length,
    sources: sources.map((source) => results.get(source) ?? { source, items: [], error: "未收到来源结果" })
  }
}

// Sends requests to the markdown worker, and caches its responses for texts that are still streamed.

import { createConnection, type MarkdownWorker } from "#renderer/content/markdown/client/connection.ts"
import { MarkdownWorkerSupersededError } from "#renderer/content/markdown/client/errors.ts"
import { createLatestQueue } from "#renderer/content/markdown/latest.ts"
import type { Conversion, Highlighting, MarkdownProjection } from "#renderer/content/markdown/protocol.ts"

interface HighlightState extends Omit<Highlighting, "reset"> {
  /** `stable` only grows within one generation. */
  generation: number
}

const MAX_HIGHLIGHT_KEYS = 200

export const markdownClient = createMarkdownClient(
  () => new Worker(new URL("../worker/main.ts", import.meta.url), { type: "module", name: "markdown" })
)

export function createMarkdownClient(spawn: () => MarkdownWorker) {
  const connection = createConnection(spawn)
  const transport = createWorkerTransport()
  const projections = new Map<string, MarkdownProjection>()
  /** Ordered from the least to the most recently requested. */
  const highlights = new Map<string, { latest: number; state: HighlightState | undefined }>()
  let lastID = 0

  /** A draft is ready at once, but has no formulas, and no colors in its code. */
  const parseMarkdown = (text: string, isDraft = false): Promise<Conversion> =>
    connection.ask({ type: "parse", id: ++lastID, text, isDraft })

  const projectMarkdown = (key: string, text: string, live: boolean) =>
    transport.send(key, async () => {
      const { count, changed } = await connection.ask({ type: "project", id: ++lastID, key, text, live })
      const blocks = projections.get(key)?.blocks.slice(0, count) ?? []
      for (const [index, block] of changed) blocks[index] = block
      const projection: MarkdownProjection = { text, blocks }
      projections.set(key, projection)
      return projection
    })

  function highlightStreamingCode(key: string, text: string, language: string, complete = false) {
    const id = ++lastID
    const entry = highlights.get(key) ?? { latest: id, state: undefined }
    entry.latest = id
    highlights.delete(key)
    highlights.set(key, entry)
    const [oldest] = highlights.keys()
    if (oldest !== undefined && highlights.size > MAX_HIGHLIGHT_KEYS) dispose(oldest)
    return transport.send(key, async () => {
      const answer = await connection.ask({ type: "highlight", id, key, text, language, complete })
      if (complete && entry.latest === id) highlights.delete(key)
      return (entry.state = applyMarkdownWorkerResponse(entry.state, answer))
    })
  }

  /** Forgets the key's projection or code stream, here and in the worker. Its pending requests fail. */
  function dispose(key: string) {
    projections.delete(key)
    highlights.delete(key)
    transport.dispose(key)
    connection.dispose(key)
  }

  return { parseMarkdown, projectMarkdown, highlightStreamingCode, dispose }
}

/** While a text changes fast, only its newest request reaches the worker. */
function createWorkerTransport() {
  const queue = createLatestQueue<{ key: string; run: () => Promise<void>; reject: (error: Error) => void }>(
    (request) => request.run(),
    (request) => request.reject(new MarkdownWorkerSupersededError())
  )
  const send = <Result>(key: string, ask: () => Promise<Result>) =>
    new Promise<Result>((resolve, reject) => queue.send({ key, reject, run: () => ask().then(resolve, reject) }))
  return { send, dispose: queue.dispose }
}

const applyMarkdownWorkerResponse = (state: HighlightState | undefined, answer: Highlighting): HighlightState => ({
  language: answer.language,
  generation: (state?.generation ?? 0) + (answer.reset ? 1 : 0),
  stable: answer.reset || !state ? answer.stable : state.stable.concat(answer.stable),
  unstable: answer.unstable
})

// The markdown worker: cuts, converts and highlights texts off the page's main thread.

import { project, type ProjectionState } from "#renderer/review/markdown/dialect/projection.ts"
import { createLatestQueue } from "#renderer/review/markdown/latest.ts"
import type {
  HighlightRequest,
  ProjectRequest,
  WorkerAnswer,
  WorkerQuestion,
  WorkerRequest
} from "#renderer/review/markdown/protocol.ts"
import { convertMarkdown } from "#renderer/review/markdown/worker/convert.ts"
import { type CodeStream, highlightMore, highlightWhole } from "#renderer/review/markdown/worker/highlight.ts"

/**
 * The latest projection of each key, kept until "dispose". The next one is built on it, and
 * runProject compares the two to find what to send.
 */
const projections = new Map<string, ProjectionState>()
/** Wrapped in objects, so that a request that ends after "dispose" writes into one that is no longer used. */
const streams = new Map<string, { stream?: CodeStream }>()

const post = (answer: WorkerAnswer) => postMessage(answer)
/**
 * Only highlight requests pass through this queue; the other questions go straight to answer.
 */
const highlights = createLatestQueue<HighlightRequest>(answer, ({ id }) => post({ type: "superseded", id }))

addEventListener("message", ({ data: request }: MessageEvent<WorkerRequest>) => {
  if (request.type === "highlight") return highlights.send(request)
  // "dispose" gets no answer of its own; it only drops what is kept under the key.
  if (request.type !== "dispose") return void answer(request)
  highlights.dispose(request.key)
  streams.delete(request.key)
  projections.delete(request.key)
})

/**
 * Every answer carries the id of its request. A failure is posted as an "error" with that id, so
 * the asker is not left waiting.
 */
async function answer(request: WorkerQuestion) {
  const { id } = request
  const onProgress = () => post({ type: "progress", id })
  try {
    if (request.type === "project") post({ type: "project", id, ...runProject(request) })
    else if (request.type === "parse")
      post({ type: "parse", id, ...(await convertMarkdown(request.text, { isDraft: request.isDraft, onProgress })) })
    else post({ type: "highlight", id, ...(await highlight(request)) })
  } catch (error) {
    post({ type: "error", id, message: error instanceof Error ? error.message : String(error) })
  }
}

function runProject({ key, text, live }: ProjectRequest) {
  const previous = projections.get(key)
  const next = project(previous, text, live)
  projections.set(key, next)
  // Blocks are compared by identity at the same index. From [a, b] to [a, c, d] it gives count 3
  // and changed [[1, c], [2, d]]. When the text shrinks, only the count tells that blocks are
  // gone.
  const changed = next.blocks.flatMap((block, at) => (block === previous?.blocks[at] ? [] : [[at, block] as const]))
  return { count: next.blocks.length, changed }
}

async function highlight({ key, text, language, complete }: HighlightRequest) {
  // A complete text needs no stream to continue from, so the one kept for its key is dropped.
  if (complete) {
    streams.delete(key)
    return highlightWhole(text, language)
  }
  const box = streams.get(key) ?? {}
  streams.set(key, box)
  const { highlighting, stream } = await highlightMore(box.stream, text, language)
  box.stream = stream
  return highlighting
}

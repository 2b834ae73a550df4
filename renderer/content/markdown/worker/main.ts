// The markdown worker: cuts, converts and highlights texts off the page's main thread.

import { project, type ProjectionState } from "#renderer/content/markdown/dialect/projection.ts"
import { createLatestQueue } from "#renderer/content/markdown/latest.ts"
import type {
  HighlightRequest,
  ProjectRequest,
  WorkerAnswer,
  WorkerQuestion,
  WorkerRequest
} from "#renderer/content/markdown/protocol.ts"
import { convertMarkdown } from "#renderer/content/markdown/worker/convert.ts"
import { type CodeStream, continueHighlighting, highlightWhole } from "#renderer/content/markdown/worker/highlight.ts"

const projections = new Map<string, ProjectionState>()
/** Wrapped in objects, so that a request that ends after "dispose" writes into one that is no longer used. */
const streams = new Map<string, { stream?: CodeStream }>()

const postAnswer = (answer: WorkerAnswer) => postMessage(answer)
const highlightQueue = createLatestQueue<HighlightRequest>(answerRequest, ({ id }) =>
  postAnswer({ type: "superseded", id })
)

addEventListener("message", ({ data: request }: MessageEvent<WorkerRequest>) => {
  if (request.type === "highlight") return highlightQueue.send(request)
  if (request.type !== "dispose") return void answerRequest(request)
  highlightQueue.dispose(request.key)
  streams.delete(request.key)
  projections.delete(request.key)
})

async function answerRequest(request: WorkerQuestion) {
  const { id } = request
  const onProgress = () => postAnswer({ type: "progress", id })
  try {
    if (request.type === "project") postAnswer({ type: "project", id, ...updateProjection(request) })
    else if (request.type === "parse")
      postAnswer({
        type: "parse",
        id,
        ...(await convertMarkdown(request.text, { isDraft: request.isDraft, onProgress }))
      })
    else postAnswer({ type: "highlight", id, ...(await highlight(request)) })
  } catch (error) {
    postAnswer({ type: "error", id, message: error instanceof Error ? error.message : String(error) })
  }
}

function updateProjection({ key, text, live }: ProjectRequest) {
  const previous = projections.get(key)
  const next = project(previous, text, live)
  projections.set(key, next)
  const changed = next.blocks.flatMap((block, at) => (block === previous?.blocks[at] ? [] : [[at, block] as const]))
  return { count: next.blocks.length, changed }
}

async function highlight({ key, text, language, complete }: HighlightRequest) {
  if (complete) {
    streams.delete(key)
    return highlightWhole(text, language)
  }
  const entry = streams.get(key) ?? {}
  streams.set(key, entry)
  const { highlighting, stream } = await continueHighlighting(entry.stream, text, language)
  entry.stream = stream
  return highlighting
}

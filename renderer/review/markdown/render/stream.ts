// Renders one growing text: cuts every version into blocks, converts the newest, and decides what to show meanwhile.

import { createLRUCache } from "#renderer/review/lru-cache.ts"
import { markdownClient } from "#renderer/review/markdown/client/client.ts"
import { isExpected, MarkdownWorkerUnavailableError } from "#renderer/review/markdown/client/errors.ts"
import { createLatestQueue } from "#renderer/review/markdown/latest.ts"
import {
  beginsWith,
  completedProjection,
  type MarkdownProjection,
  plainTokens,
  type ProjectedBlock
} from "#renderer/review/markdown/protocol.ts"
import {
  markdownBlockKey,
  plainCode,
  plainProse,
  type RenderedBlock,
  type RenderResult
} from "#renderer/review/markdown/render/block.ts"
import { createSnapshotRenderer, draftResult, initialResult } from "#renderer/review/markdown/render/snapshot.ts"

interface Submission {
  text: string
  cacheKey: string | undefined
  live: boolean
  brokenOff: boolean
}

type Show = (blocks: readonly RenderedBlock[]) => void

/** A render normally takes a few milliseconds. Plain text shown before that would only flicker. */
const PLAIN_TEXT_DELAY_MS = 40
/** The first render of a stream may have to wait for the worker to warm up. */
const FIRST_PLAIN_TEXT_DELAY_MS = 300

/** By cache key. A streamed answer that scrolls out of the list and back is formatted at once, at its former height. */
const lastStreamed = createLRUCache<RenderResult>(20)
let generations = 0

/** A text that doesn't continue the previous one starts a new generation, and the old one's results are dropped. */
export function createMarkdownRenderQueue(show: Show) {
  let current: { last: Submission; generation: ReturnType<typeof createGeneration> } | undefined

  function submit(next: Submission) {
    if (!current || current.last.cacheKey !== next.cacheKey || !beginsWith(next.text, current.last.text)) {
      current?.generation.dispose()
      current = { last: next, generation: createGeneration(next, show) }
    }
    current.last = next
    void current.generation.submit(next)
  }

  return { submit, dispose: () => current?.generation.dispose() }
}

function createGeneration(first: Submission, show: Show) {
  const key = `markdown-${++generations}`
  const renderer = createSnapshotRenderer(key)
  const renders = createLatestQueue(render, () => {})
  let result = rememberedResult(first) ?? initialResult(first.text, key)
  let newest: MarkdownProjection | undefined
  let streamed = false
  let disposed = false
  /** Whether the screen shows plain text that `result` doesn't contain yet. */
  let ahead = false
  let timer: number | undefined

  async function submit({ text, live, brokenOff }: Submission) {
    const unfinished = live || brokenOff
    streamed ||= unfinished
    if (!streamed && result.isFinal && result.text === text) return
    const projection = streamed ? await project(key, text, unfinished) : completedProjection(text)
    if (!projection || disposed) return
    newest = projection
    renders.send({ key, projection, isFinal: !unfinished })
    if (ahead) showPending()
    else timer ??= setTimeout(showPending, isFormatted(result) ? PLAIN_TEXT_DELAY_MS : FIRST_PLAIN_TEXT_DELAY_MS)
  }

  async function render({ projection, isFinal }: { key: string; projection: MarkdownProjection; isFinal: boolean }) {
    const rendered = await renderer.render(projection)
    if (disposed) return
    result = { ...rendered, isFinal: isFinal && rendered.blocks.every(isConverted) }
    if (streamed && first.cacheKey) lastStreamed.set(first.cacheKey, result)
    clearTimeout(timer)
    const caughtUp = projection === newest
    if (ahead && !caughtUp) return showPending()
    ahead = false
    timer = caughtUp ? undefined : setTimeout(showPending, PLAIN_TEXT_DELAY_MS)
    show(result.blocks)
  }

  async function showDraft(text: string) {
    // The full render will fail too, and log the error.
    const draft = await draftResult(text, key).catch(() => undefined)
    if (!draft || disposed || isFormatted(result)) return
    result = draft
    show(result.blocks)
  }

  function showPending() {
    ahead = true
    show(newest ? pendingBlocks(result, newest, key) : result.blocks)
  }

  function dispose() {
    disposed = true
    clearTimeout(timer)
    renders.dispose(key)
    renderer.dispose()
    if (streamed) markdownClient.dispose(key)
  }

  const heldBack = first.live && first.text !== "" && !isFormatted(result)
  if (heldBack) timer = setTimeout(showPending, FIRST_PLAIN_TEXT_DELAY_MS)
  else if (!isFormatted(result)) void showDraft(first.text)
  show(heldBack ? [] : result.blocks)
  return { submit, dispose }
}

const isFormatted = ({ blocks }: RenderResult) => blocks.some((block) => block.mode === "code" || !block.plain)

/** False after a failure of the worker, so that the result is not reused as final. */
const isConverted = (block: RenderedBlock) => (block.mode === "code" ? block.generation > 0 : !block.plain)

function rememberedResult({ text, cacheKey, live }: Submission) {
  const known = cacheKey ? lastStreamed.get(cacheKey) : undefined
  return known && (live ? beginsWith(text, known.text) : text === known.text) ? known : undefined
}

/** Returns undefined if a newer version has superseded this one, or the text as a single block if the worker fails. */
async function project(key: string, text: string, live: boolean) {
  try {
    return await markdownClient.projectMarkdown(key, text, live)
  } catch (error) {
    if (error instanceof MarkdownWorkerUnavailableError) return completedProjection(text)
    if (isExpected(error)) return undefined
    console.error("Could not cut markdown into blocks", error)
    return completedProjection(text)
  }
}

/** Returns what to show while a projection is rendered: the blocks so far, and the new text unformatted. */
function pendingBlocks(result: RenderResult, projection: MarkdownProjection, owner: string) {
  if (result.text === projection.text) return result.blocks
  return projection.blocks.map((block, index) => {
    const current = result.blocks[index]
    const extended = current && beginsWith(block.raw, current.raw) && extend(current, block)
    if (extended) return extended
    const key = markdownBlockKey(owner, index, block)
    return block.mode === "code" ? plainCode(key, block) : plainProse(key, block.raw)
  })
}

function extend(current: RenderedBlock, { mode, raw, src }: ProjectedBlock): RenderedBlock | undefined {
  if (raw === current.raw) return current
  if (current.mode !== "code") {
    if (mode === "code" || current.plain) return undefined
    return { ...current, raw, tail: raw.slice(current.raw.length).trimEnd() }
  }
  const shown = [...current.stable, ...current.unstable].map(([text]) => text).join("")
  if (mode !== "code" || !beginsWith(src, shown)) return undefined
  return { ...current, raw, unstable: [...current.unstable, ...plainTokens(src.slice(shown.length))] }
}

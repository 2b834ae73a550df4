// Renders one growing text: cuts every version into blocks, converts the newest, and decides what to show meanwhile.

import { createLRUCache } from "#renderer/content/lru-cache.ts"
import { markdownClient } from "#renderer/content/markdown/client/client.ts"
import { isExpected, MarkdownWorkerUnavailableError } from "#renderer/content/markdown/client/errors.ts"
import { blankFormulas } from "#renderer/content/markdown/dialect/formula.ts"
import { createLatestQueue } from "#renderer/content/markdown/latest.ts"
import {
  beginsWith,
  completedProjection,
  type MarkdownProjection,
  type ProjectedBlock,
  toPlainTokens
} from "#renderer/content/markdown/protocol.ts"
import {
  markdownBlockKey,
  type RenderedBlock,
  type RenderResult,
  toPlainCode,
  toPendingProse
} from "#renderer/content/markdown/render/block.ts"
import { createSnapshotRenderer, draftResult, initialResult } from "#renderer/content/markdown/render/snapshot.ts"

interface Submission {
  text: string
  cacheKey: string | undefined
  live: boolean
  brokenOff: boolean
}

type ShowBlocks = (blocks: readonly RenderedBlock[]) => void

/** A render normally takes a few milliseconds. Plain text shown before that would only flicker. */
const PLAIN_TEXT_DELAY_MS = 40
/** The first render of a stream may have to wait for the worker to warm up. */
const FIRST_PLAIN_TEXT_DELAY_MS = 300

/** By cache key. A streamed answer that scrolls out of the list and back is formatted at once, at its former height. */
const lastStreamed = createLRUCache<RenderResult>(20)
let generationCount = 0

/** A text that doesn't continue the previous one starts a new generation, and the old one's results are dropped. */
export function createMarkdownRenderQueue(show: ShowBlocks) {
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

function createGeneration(firstSubmission: Submission, show: ShowBlocks) {
  const key = `markdown-${++generationCount}`
  const renderer = createSnapshotRenderer(key)
  const renderQueue = createLatestQueue(render, () => {})
  let result = rememberedResult(firstSubmission) ?? initialResult(firstSubmission.text, key)
  let newestProjection: MarkdownProjection | undefined
  let wasStreamed = false
  let isDisposed = false
  /** Whether the screen shows plain text that `result` doesn't contain yet. */
  let isPendingShown = false
  let timer: number | undefined

  async function submit({ text, live, brokenOff }: Submission) {
    const isUnfinished = live || brokenOff
    wasStreamed ||= isUnfinished
    if (!wasStreamed && result.isFinal && result.text === text) return
    const projection = wasStreamed ? await projectText(key, text, isUnfinished) : completedProjection(text)
    if (!projection || isDisposed) return
    newestProjection = projection
    renderQueue.send({ key, projection, isFinal: !isUnfinished })
    if (isPendingShown) showPending()
    else timer ??= setTimeout(showPending, isFormatted(result) ? PLAIN_TEXT_DELAY_MS : FIRST_PLAIN_TEXT_DELAY_MS)
  }

  async function render({ projection, isFinal }: { key: string; projection: MarkdownProjection; isFinal: boolean }) {
    const rendered = await renderer.render(projection)
    if (isDisposed) return
    result = { ...rendered, isFinal: isFinal && rendered.blocks.every(isConverted) }
    if (wasStreamed && firstSubmission.cacheKey) lastStreamed.set(firstSubmission.cacheKey, result)
    clearTimeout(timer)
    const isNewest = projection === newestProjection
    if (isPendingShown && !isNewest) return showPending()
    isPendingShown = false
    timer = isNewest ? undefined : setTimeout(showPending, PLAIN_TEXT_DELAY_MS)
    show(result.blocks)
  }

  async function showDraft(text: string) {
    // The full render will fail too, and log the error.
    const draft = await draftResult(text, key).catch(() => undefined)
    if (!draft || isDisposed || isFormatted(result)) return
    result = draft
    show(result.blocks)
  }

  function showPending() {
    isPendingShown = true
    show(newestProjection ? pendingBlocks(result, newestProjection, key) : result.blocks)
  }

  function dispose() {
    isDisposed = true
    clearTimeout(timer)
    renderQueue.dispose(key)
    renderer.dispose()
    if (wasStreamed) markdownClient.dispose(key)
  }

  const waitsForRender = firstSubmission.live && firstSubmission.text !== "" && !isFormatted(result)
  if (waitsForRender) timer = setTimeout(showPending, FIRST_PLAIN_TEXT_DELAY_MS)
  else if (!isFormatted(result)) void showDraft(firstSubmission.text)
  show(waitsForRender ? [] : result.blocks)
  return { submit, dispose }
}

const isFormatted = ({ blocks }: RenderResult) => blocks.some((block) => block.mode === "code" || !block.plain)

/** False after a failure of the worker, so that the result is not reused as final. */
const isConverted = (block: RenderedBlock) => (block.mode === "code" ? block.generation > 0 : !block.plain)

function rememberedResult({ text, cacheKey, live }: Submission) {
  const lastResult = cacheKey ? lastStreamed.get(cacheKey) : undefined
  return lastResult && (live ? beginsWith(text, lastResult.text) : text === lastResult.text) ? lastResult : undefined
}

/** Returns undefined if a newer version has superseded this one, or the text as a single block if the worker fails. */
async function projectText(key: string, text: string, live: boolean) {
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
    const extended = current && beginsWith(block.raw, current.raw) && extendBlock(current, block)
    if (extended) return extended
    const key = markdownBlockKey(owner, index, block)
    return block.mode === "code" ? toPlainCode(key, block) : toPendingProse(key, block.raw)
  })
}

function extendBlock(current: RenderedBlock, { mode, raw, src }: ProjectedBlock): RenderedBlock | undefined {
  if (raw === current.raw) return current
  if (current.mode !== "code") {
    if (mode === "code" || current.plain) return undefined
    return { ...current, raw, tail: blankFormulas(raw).slice(current.raw.length).trimEnd() }
  }
  const shownCode = [...current.stable, ...current.unstable].map(([text]) => text).join("")
  if (mode !== "code" || !beginsWith(src, shownCode)) return undefined
  return { ...current, raw, unstable: [...current.unstable, ...toPlainTokens(src.slice(shownCode.length))] }
}

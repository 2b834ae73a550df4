// Renders the blocks of a projection, each of them once.

import { createLRUCache } from "#renderer/content/lru-cache.ts"
import { markdownClient } from "#renderer/content/markdown/client/client.ts"
import { isExpected } from "#renderer/content/markdown/client/errors.ts"
import type { Conversion, MarkdownProjection, ProjectedBlock } from "#renderer/content/markdown/protocol.ts"
import {
  markdownBlockKey,
  type RenderedBlock,
  type RenderResult,
  toPendingProse,
  toPlainCode,
  toPlainProse
} from "#renderer/content/markdown/render/block.ts"
import { sanitizeMarkdown } from "#renderer/content/markdown/render/sanitize.ts"

/** Sanitized HTML of finished blocks by their source, for the whole page. */
const conversions = createLRUCache<Conversion>(500)

/** Returns the whole text at once: converted if that is cached, or else as it was written. */
export function initialResult(text: string, owner: string): RenderResult {
  if (!text) return { text, blocks: [] }
  const cached = conversions.get(text)
  const key = `${owner}:initial`
  if (!cached) return { text, blocks: [toPendingProse(key, text)] }
  return { text, blocks: [{ ...cached, mode: "full", key, raw: text }], isFinal: true }
}

/** Whether a first grammar or formula was loaded, which takes a second. */
let isWarm = false

/** Returns a draft to show until then, or undefined if the text doesn't need one. */
export async function draftResult(text: string, owner: string): Promise<RenderResult | undefined> {
  if (isWarm || !/```|~~~|\$|\\[([]/.test(text)) return undefined
  const { html } = await markdownClient.parseMarkdown(text, true)
  return {
    text,
    blocks: [{ mode: "full", key: `${owner}:draft`, raw: text, html: sanitizeMarkdown(html), formulas: {} }]
  }
}

/** Renders the projections of one growing text. */
export function createSnapshotRenderer(owner: string) {
  // Not the page's cache: an answer with more blocks than it holds would be converted again with every delta.
  const renderedBlocks = new WeakMap<ProjectedBlock, RenderedBlock>()
  const codeKeys = new Set<string>()

  /** Never rejects: a block that can't be converted is shown as it was written. */
  async function render({ text, blocks: projectedBlocks }: MarkdownProjection): Promise<RenderResult> {
    if (!text) return { text, blocks: [] }
    const blocks: RenderedBlock[] = []
    const pendingRenders: Promise<unknown>[] = []
    projectedBlocks.forEach((block, index) => {
      const cached = renderedBlocks.get(block)
      if (cached) blocks[index] = cached
      else
        pendingRenders.push(
          renderBlock(block, markdownBlockKey(owner, index, block)).then((result) => (blocks[index] = result))
        )
    })
    await Promise.all(pendingRenders)
    for (const key of codeKeys) if (key !== blocks.at(-1)?.key) disposeCode(key)
    return { text, blocks }
  }

  async function renderBlock(block: ProjectedBlock, key: string) {
    const { mode, raw } = block
    try {
      const result: RenderedBlock =
        mode === "code" ? await highlight(block, key) : { ...(await convert(block)), mode, key, raw }
      renderedBlocks.set(block, result)
      return result
    } catch (error) {
      const message = mode === "code" ? "Markdown highlighting worker failed" : "Could not convert markdown"
      if (!isExpected(error)) console.error(message, error)
      return mode === "code" ? toPlainCode(key, block) : toPlainProse(key, raw)
    }
  }

  async function highlight(block: ProjectedBlock, key: string) {
    const plainBlock = toPlainCode(key, block)
    codeKeys.add(key)
    const state = await markdownClient.highlightStreamingCode(key, block.src, plainBlock.language, plainBlock.complete)
    // The label keeps the language as it was written, even if there is no grammar for it.
    return { ...plainBlock, ...state, language: plainBlock.language }
  }

  function disposeCode(key: string) {
    codeKeys.delete(key)
    markdownClient.dispose(key)
  }

  return { render, dispose: () => codeKeys.forEach(disposeCode) }
}

async function convert({ mode, src }: ProjectedBlock) {
  const cached = conversions.get(src)
  if (cached) return cached
  // Begins now, because the worker also has to load something for the first formula.
  if (/\$|\\[([]/.test(src)) void loadFormulaStyles()
  const { html, formulas } = await markdownClient.parseMarkdown(src)
  isWarm ||= html.includes("<pre") || Object.keys(formulas).length > 0
  if (Object.keys(formulas).length > 0) await loadFormulaStyles()
  const conversion = { html: sanitizeMarkdown(html), formulas }
  return mode === "full" ? conversions.set(src, conversion) : conversion
}

/** Without its styles and fonts, a formula would appear in pieces. */
async function loadFormulaStyles() {
  await import("./formula.css")
  const fonts = [...document.fonts].filter(({ family, status }) => family.includes("KaTeX") && status !== "loaded")
  await Promise.allSettled(fonts.map((font) => font.load()))
}

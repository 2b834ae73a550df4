// Renders the blocks of a projection, each of them once.

import { createLRUCache } from "#renderer/review/lru-cache.ts"
import { markdownClient } from "#renderer/review/markdown/client/client.ts"
import { isExpected } from "#renderer/review/markdown/client/errors.ts"
import type { Conversion, MarkdownProjection, ProjectedBlock } from "#renderer/review/markdown/protocol.ts"
import {
  markdownBlockKey,
  plainCode,
  plainProse,
  type RenderedBlock,
  type RenderResult
} from "#renderer/review/markdown/render/block.ts"
import { sanitizeMarkdown } from "#renderer/review/markdown/render/sanitize.ts"

/** Sanitized HTML of finished blocks by their source, for the whole page. */
const conversions = createLRUCache<Conversion>(500)

/** Returns the whole text at once: converted if that is cached, or else as it was written. */
export function initialResult(text: string, owner: string): RenderResult {
  if (!text) return { text, blocks: [] }
  const known = conversions.get(text)
  const key = `${owner}:initial`
  if (!known) return { text, blocks: [plainProse(key, text)] }
  return { text, blocks: [{ ...known, mode: "full", key, raw: text }], isFinal: true }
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
  const rendered = new WeakMap<ProjectedBlock, RenderedBlock>()
  const codeKeys = new Set<string>()

  /** Never rejects: a block that can't be converted is shown as it was written. */
  async function render({ text, blocks: projected }: MarkdownProjection): Promise<RenderResult> {
    if (!text) return { text, blocks: [] }
    const blocks: RenderedBlock[] = []
    const missing: Promise<unknown>[] = []
    projected.forEach((block, index) => {
      const known = rendered.get(block)
      if (known) blocks[index] = known
      else
        missing.push(renderBlock(block, markdownBlockKey(owner, index, block)).then((made) => (blocks[index] = made)))
    })
    await Promise.all(missing)
    for (const key of codeKeys) if (key !== blocks.at(-1)?.key) release(key)
    return { text, blocks }
  }

  async function renderBlock(block: ProjectedBlock, key: string) {
    const { mode, raw } = block
    try {
      const made: RenderedBlock =
        mode === "code" ? await highlight(block, key) : { ...(await convert(block)), mode, key, raw }
      rendered.set(block, made)
      return made
    } catch (error) {
      const what = mode === "code" ? "Markdown highlighting worker failed" : "Could not convert markdown"
      if (!isExpected(error)) console.error(what, error)
      return mode === "code" ? plainCode(key, block) : plainProse(key, raw)
    }
  }

  async function highlight(block: ProjectedBlock, key: string) {
    const plain = plainCode(key, block)
    codeKeys.add(key)
    const state = await markdownClient.highlightStreamingCode(key, block.src, plain.language, plain.complete)
    // The label keeps the language as it was written, even if there is no grammar for it.
    return { ...plain, ...state, language: plain.language }
  }

  function release(key: string) {
    codeKeys.delete(key)
    markdownClient.dispose(key)
  }

  return { render, dispose: () => codeKeys.forEach(release) }
}

async function convert({ mode, src }: ProjectedBlock) {
  const known = conversions.get(src)
  if (known) return known
  const { html, formulas } = await markdownClient.parseMarkdown(src)
  isWarm ||= html.includes("<pre") || Object.keys(formulas).length > 0
  if (Object.keys(formulas).length > 0) await import("./formula.css")
  const conversion = { html: sanitizeMarkdown(html), formulas }
  return mode === "full" ? conversions.set(src, conversion) : conversion
}

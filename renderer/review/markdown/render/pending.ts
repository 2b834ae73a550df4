/*
 * Bridges the wait for a render by matching old and new blocks by index and stretching each one
 * whose source merely grew. Whatever can't be stretched is shown plain.
 */
import {
  continues,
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

/** What to show while a projection waits for its render: the blocks so far, and the new text plain in its place. */
export function pendingBlocks(result: RenderResult, projection: MarkdownProjection, owner: string) {
  if (result.text === projection.text) return result.blocks
  return projection.blocks.map((block, index) => {
    const current = result.blocks[index]
    const extended = current && continues(block.raw, current.raw) && extend(current, block)
    if (extended) return extended
    const key = markdownBlockKey(owner, index, block)
    return block.mode === "code" ? plainCode(key, block) : plainProse(key, block.raw)
  })
}

function extend(current: RenderedBlock, { mode, raw, src }: ProjectedBlock): RenderedBlock | undefined {
  if (raw === current.raw) return current
  if (current.mode !== "code") {
    if (mode === "code" || current.plain) return undefined
    // The converted part stays, and `tail` holds only the addition: " wor" when "Hello" becomes
    // "Hello wor".
    return { ...current, raw, tail: raw.slice(current.raw.length).trimEnd() }
  }
  // The tokens are joined to compare with `src`, since `raw` also holds the fences. If "let" is
  // shown and `src` is "let x", one unstyled token " x" is appended.
  const shown = [...current.stable, ...current.unstable].map(([text]) => text).join("")
  if (mode !== "code" || !continues(src, shown)) return undefined
  return { ...current, raw, unstable: [...current.unstable, ...plainTokens(src.slice(shown.length))] }
}

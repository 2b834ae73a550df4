// A browser takes seconds to lay out thousands of formulas or wrapped lines. When such a text is shown again, pieces
// far from the screen are skipped, and take up the height that they had before.

import { createLRUCache } from "#renderer/content/lru-cache.ts"

const PIECE_SELECTOR = 'p:has(> [data-formula]), .formula, [data-code-kind="prose"] pre > code > span'
/** Texts with fewer pieces are always laid out in full. */
const MIN_PIECES = 50

/** Keyed by the text. */
const drawnHeights = createLRUCache<{ width: number; heights: readonly number[] }>(20)

const piecesOf = (root: HTMLElement) => [...root.querySelectorAll<HTMLElement>(PIECE_SELECTOR)]

/** Must run before the root is in the page. Returns a function that stops observing it. */
export function skipOffscreenPieces(root: HTMLElement, text: string) {
  const lastDrawn = drawnHeights.get(text)
  const pieces = lastDrawn ? piecesOf(root) : []
  if (!lastDrawn || pieces.length !== lastDrawn.heights.length) return undefined
  pieces.forEach(({ style }, index) => {
    style.contentVisibility = "auto"
    style.containIntrinsicHeight = `auto ${lastDrawn.heights[index]}px`
    // Leaves room for focus rings.
    style.overflowClipMargin = "4px"
  })
  const observer = new ResizeObserver(() => {
    if (root.clientWidth === lastDrawn.width) return
    // At another width the text wraps differently, so the stored heights are wrong.
    for (const { style } of pieces) style.contentVisibility = ""
    observer.disconnect()
  })
  observer.observe(root)
  return () => observer.disconnect()
}

/** Must run before the root leaves the page. */
export function rememberHeights(root: HTMLElement, text: string) {
  const pieces = root.isConnected ? piecesOf(root) : []
  if (pieces.length < MIN_PIECES) return
  const heights = pieces.map((piece) => piece.getBoundingClientRect().height)
  drawnHeights.set(text, { width: root.clientWidth, heights })
}

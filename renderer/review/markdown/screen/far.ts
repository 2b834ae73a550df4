// A browser takes seconds to lay out thousands of formulas, or of lines that wrap. When such a text is shown again, it
// leaves out what is far from the screen, in whose place stands the height from before.

import { createRecent } from "#renderer/review/recent.ts"

const PIECES = 'p:has(> [data-formula]), .formula, [data-code-kind="prose"] pre > code > span'
/** Fewer pieces are laid out at once. */
const MANY = 50

/** By their text. */
const drawn = createRecent<{ width: number; heights: readonly number[] }>(20)

const piecesOf = (root: HTMLElement) => [...root.querySelectorAll<HTMLElement>(PIECES)]

/** To be called before the root is in the page. Answers what ends it. */
export function leaveOutFarPieces(root: HTMLElement, text: string) {
  const before = drawn.get(text)
  const pieces = before ? piecesOf(root) : []
  if (!before || pieces.length !== before.heights.length) return undefined
  pieces.forEach(({ style }, index) => {
    style.contentVisibility = "auto"
    style.containIntrinsicHeight = `auto ${before.heights[index]}px`
    // For focus rings.
    style.overflowClipMargin = "4px"
  })
  const observer = new ResizeObserver(() => {
    if (root.clientWidth === before.width) return
    // The text breaks into other lines, so its heights are no longer known.
    for (const { style } of pieces) style.contentVisibility = ""
    observer.disconnect()
  })
  observer.observe(root)
  return () => observer.disconnect()
}

/** To be called before the root leaves the page. */
export function rememberHeights(root: HTMLElement, text: string) {
  const pieces = root.isConnected ? piecesOf(root) : []
  if (pieces.length < MANY) return
  const heights = pieces.map((piece) => piece.getBoundingClientRect().height)
  drawn.set(text, { width: root.clientWidth, heights })
}

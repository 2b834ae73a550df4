import { createMemo } from "solid-js"
import { createElementSize } from "#renderer/kit/element-size.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"

/** In a narrower view, each of two columns would have only a few words per line. */
const SPLIT_WIDTH_MIN = 560

/**
 * Returns the chosen diff layout, or "unified" if the element observed with `observe` is too narrow for two columns.
 */
export function createDiffStyle(usedWidth = () => 0) {
  const { review } = useLayout()
  const { size, observe } = createElementSize()
  const canSplit = createMemo(() => size().width - usedWidth() >= SPLIT_WIDTH_MIN)
  const isMeasured = createMemo((was) => was || size().width > 0, false)
  return {
    observe,
    /** Nothing is rendered until the width is known. */
    isMeasured,
    diffStyle: () => (canSplit() ? review.diffStyle() : "unified"),
    /** Undefined while the view is too narrow for a choice. */
    setDiffStyle: () => (canSplit() ? review.setDiffStyle : undefined)
  }
}

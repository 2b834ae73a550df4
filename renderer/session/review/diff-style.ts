import { createMemo } from "solid-js"
import { createElementSize } from "#renderer/kit/element-size.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"

/** Below this, two columns of wrapped text hold only a few words a line. */
const SPLIT_WIDTH_MIN = 560

/** The layout that the user has chosen, where the element that gets `observe` has room for it. */
export function createDiffStyle(usedWidth = () => 0) {
  const { review } = useLayout()
  const { size, observe } = createElementSize()
  const canSplit = createMemo(() => size().width - usedWidth() >= SPLIT_WIDTH_MIN)
  const isMeasured = createMemo((was) => was || size().width > 0, false)
  return {
    observe,
    /** The first rows wait for it. */
    isMeasured,
    diffStyle: () => (canSplit() ? review.diffStyle() : "unified"),
    /** Nothing while there is no choice. */
    setDiffStyle: () => (canSplit() ? review.setDiffStyle : undefined)
  }
}

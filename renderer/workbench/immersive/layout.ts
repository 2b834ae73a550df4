// Calculates the size of the conversation while it floats over an editor, in pixels.

export const immersiveMinHeight = 240
/** The smallest height, because a higher dock would cover more than half of the text in a window of normal size. */
export const immersiveDefaultHeight = immersiveMinHeight
const immersiveCollapsedHeight = 42
/** The distance between the dock and the edges of the editor. */
export const immersiveGap = 12

const MAX_WIDTH = 1040
/** The dock uses at most this share of the editor's height, and leaves at least `MIN_EDITOR_HEIGHT` free. */
const MAX_SHARE = 0.7
const MIN_EDITOR_HEIGHT = 160

/** If the editor is too low for the smallest dock, only the header is shown. */
export function immersiveLayout(width: number, height: number, preferredHeight: number, collapsed: boolean) {
  const available = Math.max(0, height - immersiveGap)
  const max = Math.max(0, Math.floor(Math.min(available * MAX_SHARE, available - MIN_EDITOR_HEIGHT)))
  const expanded = !collapsed && max >= immersiveMinHeight
  const wanted = Number.isFinite(preferredHeight) ? preferredHeight : immersiveDefaultHeight
  const expandedHeight = Math.max(immersiveMinHeight, Math.min(max, wanted))
  return {
    width: Math.max(0, Math.min(MAX_WIDTH, width - 2 * immersiveGap)),
    max,
    expanded,
    expandedHeight,
    height: expanded ? expandedHeight : immersiveCollapsedHeight
  }
}

// The size of the conversation while it floats over the bottom of an editor, in pixels.

export const immersiveMinHeight = 240
/** The text comes first: in a window of the usual size a higher one would cover more than half of it. */
export const immersiveDefaultHeight = immersiveMinHeight
const immersiveCollapsedHeight = 42
/** Between the dock and the edges of the editor. */
export const immersiveGap = 12

const MAX_WIDTH = 1040
/** Of the editor's height, the dock takes at most this share and leaves at least this much. */
const MAX_SHARE = 0.7
const MIN_EDITOR_HEIGHT = 160

/** Over an editor too low for the smallest dock, only the header shows. */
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

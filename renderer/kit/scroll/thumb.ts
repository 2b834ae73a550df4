// The geometry of an overlay scroll bar, in pixels.

const trackPadding = 8
const minimumThumbHeight = 32

type Viewport = Pick<Element, "scrollTop" | "scrollHeight" | "clientHeight">

/** Returns undefined if the content fits. */
export function thumbGeometry({ scrollTop, scrollHeight, clientHeight }: Viewport, containerHeight = 0) {
  if (scrollHeight <= clientHeight) return
  const track = (containerHeight || clientHeight) - 2 * trackPadding
  const height = Math.max((clientHeight / scrollHeight) * track, minimumThumbHeight)
  const travel = track - height
  return { height, top: trackPadding + within((scrollTop / (scrollHeight - clientHeight)) * travel, travel) }
}

export function scrollTopFromThumbPointer(drag: {
  pointer: number
  viewportTop: number
  grabOffset: number
  /** The height of the track's element. */
  clientHeight: number
  /** The height of the viewport, if that is another element. */
  scrollClientHeight?: number
  scrollHeight: number
  thumbHeight: number
}) {
  const travel = drag.clientHeight - 2 * trackPadding - drag.thumbHeight
  if (travel <= 0) return 0
  const offset = within(drag.pointer - drag.viewportTop - trackPadding - drag.grabOffset, travel)
  return (offset / travel) * Math.max(0, drag.scrollHeight - (drag.scrollClientHeight ?? drag.clientHeight))
}

const within = (offset: number, travel: number) => Math.max(0, Math.min(offset, travel))

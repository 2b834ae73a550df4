// Detects a pointer that crosses a list's items on its way to the flyout on the right, and delays other flyouts.

import type { Accessor } from "solid-js"

interface AimOptions {
  enabled: Accessor<boolean>
  /** The item whose flyout is open. */
  active: Accessor<string | undefined>
  el: Accessor<Element | undefined>
  onActivate: (id: string) => void
  /** How long to delay another item's flyout, in milliseconds. */
  delay?: number
  /** The number of pointer positions to compare. */
  max?: number
  /** How far the flyout extends above and below the list, in pixels. */
  tolerance?: number
  /** Within this distance of the list's right edge, in pixels, the pointer always counts as moving to the flyout. */
  edge?: number
}

interface Point {
  x: number
  y: number
}

export function createAim({ delay = 250, max = 4, tolerance = 80, edge = 18, ...options }: AimOptions) {
  /** The latest positions inside the list, oldest first. */
  let positions: Point[] = []
  let hoveredID: string | undefined
  /** The position at which a flyout was last delayed. */
  let lastDelayedPosition: Point | undefined
  let pending: { id: string; timer: number } | undefined

  function move({ clientX: x, clientY: y }: MouseEvent) {
    const area = options.enabled() && options.el()?.getBoundingClientRect()
    if (area && contains(area, { x, y })) positions = [...positions, { x, y }].slice(-max)
  }

  /** Returns how long to wait. A pointer that rests where it was delayed before isn't delayed again. */
  function claimDelay() {
    const oldest = positions[0]
    const current = positions.at(-1)
    const area = options.enabled() && options.active() ? options.el()?.getBoundingClientRect() : undefined
    if (!area || !oldest || !current || positions.length < 2 || !contains(area, oldest)) return 0
    if (lastDelayedPosition && current.x === lastDelayedPosition.x && current.y === lastDelayedPosition.y) return 0
    const isHeadingForFlyout = area.right - current.x <= edge || approaches(oldest, current, area, tolerance)
    lastDelayedPosition = isHeadingForFlyout ? current : undefined
    return isHeadingForFlyout ? delay : 0
  }

  function request(id: string) {
    if (!id || id === options.active()) return
    const wait = options.active() ? claimDelay() : 0
    if (wait === 0) return activate(id)
    cancel()
    const timer = setTimeout(() => {
      pending = undefined
      if (options.enabled() && options.active() && hoveredID === id) options.onActivate(id)
    }, wait)
    pending = { id, timer }
  }

  function activate(id: string) {
    cancel()
    options.onActivate(id)
  }

  function cancel() {
    clearTimeout(pending?.timer)
    pending = undefined
  }

  return {
    move,
    enter(id: string, event: MouseEvent) {
      if (!options.enabled()) return
      hoveredID = id
      move(event)
      request(id)
    },
    leave(id: string) {
      if (hoveredID === id) hoveredID = undefined
      if (pending?.id === id) cancel()
    },
    request,
    activate,
    cancel,
    reset() {
      cancel()
      positions = []
      hoveredID = lastDelayedPosition = undefined
    }
  }
}

const contains = ({ left, right, top, bottom }: DOMRect, { x, y }: Point) =>
  x >= left && x <= right && y >= top && y <= bottom

/** While the pointer approaches the flyout, the angle between the flyout's near corners grows. */
function approaches(oldest: Point, current: Point, { right, top, bottom }: DOMRect, tolerance: number) {
  const slope = (from: Point, y: number) => (y - from.y) / (right - from.x)
  const upper = top - tolerance
  const lower = bottom + tolerance
  return slope(current, upper) < slope(oldest, upper) && slope(current, lower) > slope(oldest, lower)
}

// Where the panel of the writing assistant opens, which belongs to a small floating button.

export interface Point {
  x: number
  y: number
}

interface Size {
  width: number
  height: number
}

export const BUTTON_SIZE = 32
const GAP = 8

/** Beside the button: above it if there is room, and towards the middle of the window. */
export function besideButton(button: Point, panel: Size, window: Size): Point {
  const x = hold(button.x, window.width - BUTTON_SIZE)
  const y = hold(button.y, window.height - BUTTON_SIZE)
  const above = y - panel.height - GAP
  return {
    x: x < window.width / 2 ? x : x + BUTTON_SIZE - panel.width,
    y: above >= GAP ? above : y + BUTTON_SIZE + GAP
  }
}

export const withinWindow = (place: Point, panel: Size, window: Size): Point => ({
  x: hold(place.x, window.width - panel.width),
  y: hold(place.y, window.height - panel.height)
})

/** In a window that is too small, the left and the upper edge are seen. */
const hold = (value: number, end: number) => Math.max(Math.min(value, end - GAP), GAP)

// Calculates the position of the writing assistant's panel, which belongs to a floating button.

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

/** Returns a position above the button if there is space, otherwise below it, and towards the middle of the window. */
export function positionBesideButton(button: Point, panel: Size, window: Size): Point {
  const x = clampToWindow(button.x, window.width - BUTTON_SIZE)
  const y = clampToWindow(button.y, window.height - BUTTON_SIZE)
  const above = y - panel.height - GAP
  return {
    x: x < window.width / 2 ? x : x + BUTTON_SIZE - panel.width,
    y: above >= GAP ? above : y + BUTTON_SIZE + GAP
  }
}

export const positionWithinWindow = (position: Point, panel: Size, window: Size): Point => ({
  x: clampToWindow(position.x, window.width - panel.width),
  y: clampToWindow(position.y, window.height - panel.height)
})

/** Limits a coordinate to the window. If the window is too small, the left and upper edges stay visible. */
const clampToWindow = (value: number, end: number) => Math.max(Math.min(value, end - GAP), GAP)

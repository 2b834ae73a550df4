import type { Rectangle, Size } from "electron"

const MINIMUM_SIZE = { width: 800, height: 600 }

/**
 * With large text, a display is small: at 200%, that of a laptop has 960 by 492 points. A window that had to be higher
 * would hide the message box below the edge, and a wider one couldn't stand beside another window.
 */
export const minimumSizeOn = (area: Size): Size => ({
  width: Math.min(MINIMUM_SIZE.width, Math.floor(area.width / 2)),
  height: Math.min(MINIMUM_SIZE.height, area.height)
})

/** Moves a rectangle into the area, and makes it smaller if necessary. */
export function fitInto(area: Rectangle, { x, y, ...size }: Rectangle): Rectangle {
  const width = Math.min(size.width, area.width)
  const height = Math.min(size.height, area.height)
  return {
    x: Math.max(area.x, Math.min(x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(y, area.y + area.height - height)),
    width,
    height
  }
}

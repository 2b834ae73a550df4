import type { Rectangle } from "electron"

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

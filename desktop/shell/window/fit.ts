import type { Rectangle } from "electron"

/** Moved, and made smaller if it must be, so that the whole of it lies in the area. */
export function fitInto(area: Rectangle, { x, y, ...size }: Rectangle): Rectangle {
  const [width, height] = [Math.min(size.width, area.width), Math.min(size.height, area.height)]
  return {
    x: Math.max(area.x, Math.min(x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(y, area.y + area.height - height)),
    width,
    height
  }
}

import type { PageBounds } from "#common/bridge/occlusion.ts"
import { recordOf } from "#common/json.ts"

/** Converts CSS pixels of the page to pixels of the window, and limits the region to the window. */
export function productBounds(region: unknown, width: number, height: number, zoom = 1): PageBounds {
  const wanted = parseBounds(region)
  const x = clamp(width, wanted.x * zoom)
  const y = clamp(height, wanted.y * zoom)
  return { x, y, width: clamp(width - x, wanted.width * zoom), height: clamp(height - y, wanted.height * zoom) }
}

/** Validates a region from a page. */
export function parseBounds(region: unknown): PageBounds {
  const { x, y, width, height } = recordOf(region)
  if (!isFinite(x) || !isFinite(y) || !isFinite(width) || !isFinite(height)) throw new Error("Invalid bounds")
  return { x, y, width, height }
}

const isFinite = (value: unknown): value is number => Number.isFinite(value)
const clamp = (max: number, value: number) => Math.min(Math.max(Math.round(value), 0), max)

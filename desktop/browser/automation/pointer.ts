export interface Point {
  x: number
  y: number
}

const POINTS = 45

/** Returns evenly spaced points on a straight line, including both ends. */
export const pointerPath = (from: Point, to: Point): Point[] =>
  Array.from({ length: POINTS }, (_, index) => {
    const share = index / (POINTS - 1)
    return { x: Math.round(from.x + (to.x - from.x) * share), y: Math.round(from.y + (to.y - from.y) * share) }
  })

// Takes the outline of a character apart, and cuts its parts into rows of strokes, so that they can be compared with drawings.

/** How many points follow each of the numbers with which pdf.js marks a start, a line, two kinds of curves and an end. */
const POINT_COUNTS = [1, 1, 3, 2, 0]
const START = 0
/** How many lines replace a curve. */
const CURVE_LINES = 4

type Point = readonly [x: number, y: number]

/** What is at the same height of a character, such as the point of an "i" or a bar of "=". In letter heights. */
export interface Part {
  contours: readonly (readonly Point[])[]
  left: number
  bottom: number
  width: number
  height: number
}

/** Where a cut goes through a part, between its left side (0) and its right one (1). */
export interface Stroke {
  from: number
  to: number
}

/** Returns the parts from top to bottom. */
export function partsOf(outline: ArrayLike<number>) {
  const parts: Part[] = []
  const contours = contoursOf(outline).map((contour) => partFrom([contour]))
  // An outline can end with a point that draws nothing.
  const drawn = contours.filter(({ width, height }) => width > 0 && height > 0)
  for (const contour of drawn.toSorted((one, other) => topOf(other) - topOf(one))) {
    const above = parts.at(-1)
    if (above && topOf(contour) > above.bottom)
      parts[parts.length - 1] = partFrom([...above.contours, ...contour.contours])
    else parts.push(contour)
  }
  return parts
}

const topOf = ({ bottom, height }: Part) => bottom + height

function contoursOf(outline: ArrayLike<number>) {
  const contours: Point[][] = []
  let index = 0
  while (index < outline.length) {
    const mark = outline[index]!
    const numbers = Array.from({ length: 2 * (POINT_COUNTS[mark] ?? 0) }, (_, offset) => outline[index + 1 + offset]!)
    const points = numbers.flatMap((x, offset): Point[] => (offset % 2 === 0 ? [[x, numbers[offset + 1]!]] : []))
    index += 1 + numbers.length
    if (mark === START) contours.push([])
    const contour = contours.at(-1)
    const last = contour?.at(-1)
    if (!last || points.length < 2) contour?.push(...points)
    else
      for (let line = 1; line <= CURVE_LINES; line++) contour!.push(pointOfCurve([last, ...points], line / CURVE_LINES))
  }
  return contours
}

/** A point of a curve is on the lines between points, which are on the lines between its points, and so on. */
function pointOfCurve(points: readonly Point[], share: number): Point {
  if (points.length === 1) return points[0]!
  const between = points.slice(1).map(([x, y], index): Point => {
    const [fromX, fromY] = points[index]!
    return [fromX + (x - fromX) * share, fromY + (y - fromY) * share]
  })
  return pointOfCurve(between, share)
}

function partFrom(contours: readonly (readonly Point[])[]): Part {
  const points = contours.flat()
  const xs = points.map(([x]) => x)
  const ys = points.map(([, y]) => y)
  const left = Math.min(...xs)
  const bottom = Math.min(...ys)
  return { contours, left, bottom, width: Math.max(...xs) - left, height: Math.max(...ys) - bottom }
}

const movePoints = ({ contours }: Part, move: (point: Point) => Point) =>
  partFrom(contours.map((contour) => contour.map(move)))

/** Turns a part so that its left end is at the bottom. */
export const turn = (part: Part) => movePoints(part, ([x, y]) => [-y, x])

/** Moves what is higher to the left, by a share of its height. */
export const straighten = (part: Part, slant: number) =>
  movePoints(part, ([x, y]) => [x - (y - part.bottom) * slant, y])

/** Cuts a part at a share of its height. Contours that overlap are one stroke. */
export function strokesAt({ contours, left, bottom, width, height }: Part, level: number) {
  const y = bottom + level * height
  const edges = contours.flatMap((contour) =>
    contour.flatMap(([toX, toY], index) => {
      const [fromX, fromY] = contour.at(index - 1)!
      if (fromY > y === toY > y) return []
      const x = fromX + ((y - fromY) / (toY - fromY)) * (toX - fromX)
      return [{ place: (x - left) / width, direction: toY > fromY ? 1 : -1 }]
    })
  )
  const strokes: Stroke[] = []
  let depth = 0
  let from = 0
  for (const { place, direction } of edges.toSorted((one, other) => one.place - other.place)) {
    if (depth === 0) from = place
    depth += direction
    if (depth === 0 && place > from) strokes.push({ from, to: place })
  }
  return strokes
}

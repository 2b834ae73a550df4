// Selects the greeting for the time of day, and schedules its strokes. All times are in seconds.

import { greetingStrokes } from "#renderer/workbench/welcome/strokes.ts"

export interface WritingPlan {
  /** The strokes of each character. */
  glyphs: Stroke[][]
  /** The time at which the whole text is written. */
  writeSeconds: number
}

interface Stroke {
  /** The centre line of the stroke, as an SVG path. */
  d: string
  /** The outline of the stroke, as an SVG path. */
  outline: string | undefined
  delay: number
  duration: number
}

const FIRST_STROKE = 0.35
const MIN_STROKE = 0.08
const BETWEEN_STROKES = 0.04
const BETWEEN_CHARACTERS = 0.12
const UNITS_PER_SECOND = 3000

export function greetingKey(hour: number) {
  if (hour < 5) return "quorvel.entry.night"
  if (hour < 11) return "quorvel.entry.morning"
  if (hour < 13) return "quorvel.entry.noon"
  return hour < 18 ? "quorvel.entry.afternoon" : "quorvel.entry.evening"
}

/** Returns undefined if a character of the text has no stroke data. */
export function writingPlan(text: string): WritingPlan | undefined {
  const glyphs: Stroke[][] = []
  let clock = FIRST_STROKE
  for (const character of text) {
    const known = greetingStrokes[character]
    if (!known) return undefined
    const strokes: Stroke[] = []
    for (const [index, points] of known.medians.entries()) {
      const d = `M${points.map((point) => point.join(" ")).join(" L")}`
      const duration = Math.max(MIN_STROKE, pathLength(points) / UNITS_PER_SECOND)
      strokes.push({ d, outline: known.strokes[index], delay: clock, duration })
      clock += duration + BETWEEN_STROKES
    }
    glyphs.push(strokes)
    clock += BETWEEN_CHARACTERS
  }
  return { glyphs, writeSeconds: clock }
}

function pathLength(points: readonly number[][]) {
  return points.reduce((length, [x = 0, y = 0], index) => {
    const [fromX = x, fromY = y] = points[index - 1] ?? []
    return length + Math.hypot(x - fromX, y - fromY)
  }, 0)
}

// Finds the horizontal and vertical lines of a PDF page, such as those of fractions, roots and tables.

import { OPS, Util } from "pdfjs-dist/legacy/build/pdf.mjs"
import type { PDFPageProxy } from "pdfjs-dist/types/src/display/api.js"
import type { Box } from "#common/document/pdf/layout/pieces.ts"
import { followTransforms, operatorsOf } from "#common/document/pdf/operators.ts"

export interface Rule extends Box {
  /** Whether the line begins at the end of a steep one, as the bar of a root that is drawn without a letter. */
  isRoot: boolean
}

/** In points. Programs draw a line also as a thin rectangle. */
const MAX_THICKNESS = 1.6
/** The most corners of a root. The lines of plots have more. */
const MAX_CORNERS = 12

/** How many numbers follow each operator of a path in pdf.js: move, line, two curves, and close. */
const NUMBERS = [2, 2, 6, 4, 0]
const MOVE = 0

type Point = [x: number, y: number]

export async function rulesOf(page: PDFPageProxy) {
  const { fnArray, argsArray } = await operatorsOf(page)
  const matrixAfter = followTransforms()
  const rules: Rule[] = []
  /** The upper ends of steep lines. */
  const ends: Point[] = []
  for (const [index, operator] of fnArray.entries()) {
    const values = argsArray[index]
    const matrix = matrixAfter(operator, values)
    if (operator !== OPS.constructPath) continue
    const [paintOperator, [path]] = values
    if (paintOperator === OPS.endPath || !path) continue
    for (const part of partsOf(path)) {
      const points = part.map((point): Point => Util.applyTransform(point, matrix) ?? point)
      const whole = ruleBetween(points)
      if (whole) rules.push(whole)
      else if (points.length <= MAX_CORNERS) addStrokes(points, rules, ends)
    }
  }
  for (const rule of rules)
    rule.isRoot = ends.some(([x, y]) => Math.abs(x - rule.left) < 1 && Math.abs(y - rule.top) < 1)
  return rules
}

/** Returns the corners of each part of a path. */
function partsOf(path: Float32Array) {
  const parts: Point[][] = []
  let index = 0
  while (index < path.length) {
    const operator = path[index]!
    const end = index + 1 + NUMBERS[operator]!
    if (operator === MOVE) parts.push([])
    for (let at = index + 1; at < end; at += 2) parts.at(-1)!.push([path[at]!, path[at + 1]!])
    index = end
  }
  return parts
}

function ruleBetween(points: readonly Point[]): Rule | undefined {
  const xs = points.map(([x]) => x)
  const ys = points.map(([, y]) => y)
  const box = { left: Math.min(...xs), right: Math.max(...xs), foot: Math.min(...ys), top: Math.max(...ys) }
  return Math.min(box.right - box.left, box.top - box.foot) < MAX_THICKNESS ? { ...box, isRoot: false } : undefined
}

/** Formula editors draw a root in one stroke, or in several. */
function addStrokes(points: readonly Point[], rules: Rule[], ends: Point[]) {
  for (const [index, point] of points.entries()) {
    const previous = points[index - 1]
    if (!previous) continue
    const stroke = [previous, point]
    const [[x1, y1], [x2, y2]] = stroke.sort(([, one], [, other]) => one - other) as [Point, Point]
    const rule = ruleBetween(stroke)
    if (rule) rules.push(rule)
    else if (x2 > x1 && y2 - y1 > x2 - x1) ends.push([x2, y2])
  }
}

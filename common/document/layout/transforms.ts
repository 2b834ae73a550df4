// Follows the operators of a PDF page that move and enlarge what is drawn after them.

import { OPS, Util } from "pdfjs-dist/legacy/build/pdf.mjs"

type Matrix = number[]

/** Returns a function that takes each operator in turn, and returns the matrix that applies after it. */
export function followTransforms() {
  const saved: Matrix[] = []
  let matrix: Matrix = [1, 0, 0, 1, 0, 0]
  return (operator: number, values: any): Matrix => {
    if (operator === OPS.save || operator === OPS.paintFormXObjectBegin) saved.push(matrix)
    if (operator === OPS.restore || operator === OPS.paintFormXObjectEnd) matrix = saved.pop() ?? matrix
    if (operator === OPS.transform) matrix = Util.transform(matrix, values)
    if (operator === OPS.paintFormXObjectBegin && values[0]) matrix = Util.transform(matrix, values[0])
    return matrix
  }
}

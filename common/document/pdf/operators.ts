// The operators that draw a PDF page, and those among them that move and enlarge what follows.

import { AnnotationMode, OPS, Util } from "pdfjs-dist/legacy/build/pdf.mjs"
import type { PDFPageProxy } from "pdfjs-dist/types/src/display/api.js"

type Matrix = number[]

/** Draws the page without remarks and the fields of forms. pdf.js keeps the result, so all readers share it. */
export const operatorsOf = (page: PDFPageProxy) => page.getOperatorList({ annotationMode: AnnotationMode.DISABLE })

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

// Tells blank pages and tables of numbers from scans, which have no text but perhaps a number.

import { OPS } from "pdfjs-dist/legacy/build/pdf.mjs"
import type { PDFPageProxy } from "pdfjs-dist/types/src/display/api.js"
import { operatorsOf } from "#common/document/pdf/operators.ts"

/** A scan can have its number, and that of all pages. */
const MAX_PAGE_NUMBERS = 2
/** The part of a page that a scan covers at least. */
const MIN_PICTURE = 0.25

/** Operators that draw nothing. */
const INVISIBLE = new Set([
  OPS.save,
  OPS.restore,
  OPS.setFillRGBColor,
  OPS.setStrokeRGBColor,
  OPS.setLineWidth,
  OPS.setGState,
  OPS.beginText,
  OPS.endText
])

/** `text` is what is printed on the page. */
export async function isPlain(page: PDFPageProxy, text: string) {
  const numbers = text.split(/\s+/).filter((word) => /\d/.test(word))
  if (text !== "" && (/\p{L}/u.test(text) || numbers.length <= MAX_PAGE_NUMBERS)) return false
  const { fnArray, argsArray } = await operatorsOf(page)
  // pdf.js leaves out images, but not the transform that enlarges them.
  const transforms: number[][] = argsArray.filter((_, index) => fnArray[index] === OPS.transform)
  if (text === "") {
    // The other two numbers move what follows.
    const isMove = ([a, b, c, d]: number[]) => [a, b, c, d].every((factor) => Math.abs(factor!) <= 1)
    return (
      fnArray.every((operator) => operator === OPS.transform || INVISIBLE.has(operator)) && transforms.every(isMove)
    )
  }
  const [left, bottom, right, top] = page.view as [number, number, number, number]
  const enlarged = transforms.reduce((sum, [a, b, c, d]) => sum + Math.abs(a! * d! - b! * c!), 0)
  // Some programs draw letters as shapes. A table has fewer lines than digits.
  const shapes = fnArray.filter((operator) => operator === OPS.constructPath)
  return enlarged < (right - left) * (top - bottom) * MIN_PICTURE && shapes.length < text.length
}

// Follows the operators of a PDF page to each letter and its place, which pdf.js tells only of whole pieces of text.

import { OPS, Util } from "pdfjs-dist/legacy/build/pdf.mjs"
import type { PDFPageProxy } from "pdfjs-dist/types/src/display/api.js"
import { followTransforms, fontOf, type Glyph, operatorsOf } from "#common/document/pdf/operators.ts"
import { drawnSign } from "#common/document/pdf/sign-names.ts"
import { texCodeOf } from "#common/document/pdf/tex-names.ts"

type Matrix = number[]

export interface Letter {
  font: string
  /** The size of the font, or undefined if it has none. */
  size: number | undefined
  /** The code in TeX's own encoding, if the character has no name. */
  code: number | undefined
  /** The code in the font. */
  fontCode: number
  text: string
  /** Whether pdf.js leaves out the character. */
  isLeftOut: boolean
  /** Whether the text is a sign that pdf.js doesn't know. */
  isSign: boolean
  /** How much further left pdf.js places the letter, because it takes soft hyphens before it for nothing. */
  shift: number
  left: number
  right: number
  bottom: number
}

const FORMAT_MARK = /^\p{Cf}+$/u

/**
 * The letters are in the order in which they are drawn. `leftOut` tells what is printed for a character that pdf.js leaves out.
 */
export async function lettersOf(page: PDFPageProxy, leftOut?: (font: string, glyph: Glyph) => string | undefined) {
  const { fnArray, argsArray } = await operatorsOf(page)
  const letters: Letter[] = []
  const saved: (typeof state)[] = []
  const matrixAfter = followTransforms()
  let pageMatrix: Matrix = [1, 0, 0, 1, 0, 0]
  let state = { font: "", size: 0, character: 0, word: 0, scale: 1, leading: 0, rise: 0 }
  let line: Matrix = [1, 0, 0, 1, 0, 0]
  let text = line
  let shift = 0

  function startLine(matrix: Matrix) {
    line = text = matrix
    shift = 0
  }
  const moveLine = (x: number, y: number) => startLine(Util.transform(line, [1, 0, 0, 1, x, y]))

  function show(glyphs: readonly (Glyph | number)[]) {
    const { font, size, scale } = state
    const pdfFont = fontOf(page, font)
    const fontMatrix = pdfFont.fontMatrix || [0.001, 0, 0, 0.001, 0, 0]
    const [a, b, c, d, startX, startY] = Util.transform(pageMatrix, Util.transform(text, [1, 0, 0, 1, 0, state.rise]))
    // Along the line and across it, also on a page that is rotated.
    const length = Math.hypot(a, b)
    const height = fontMatrix[0] === 1 ? undefined : Math.hypot(c, d) * size
    let advance = 0
    for (const glyph of glyphs) {
      const x = startX + a * advance
      const y = startY + b * advance
      const isGap = typeof glyph === "number"
      const width = scale * (isGap ? (-glyph * size) / 1000 : glyph.width * fontMatrix[0]! * size)
      const spacing = isGap ? 0 : scale * (state.character + (glyph.isSpace ? state.word : 0))
      advance += width + spacing
      if (isGap) continue
      const shiftBefore = shift
      if (FORMAT_MARK.test(glyph.unicode)) shift += width * length
      const code = texCodeOf(pdfFont, glyph)
      const leftOutSign = leftOut?.(font, glyph)
      const sign = leftOutSign ?? drawnSign(glyph)
      if (code === undefined && sign === undefined && glyph.unicode.trim() === "") continue
      const left = (x * a + y * b) / length
      const right = left + width * length
      const bottom = (y * a - x * b) / length
      const { originalCharCode: fontCode, unicode } = glyph
      const character = {
        code,
        fontCode,
        text: sign ?? unicode.normalize("NFKC"),
        isLeftOut: leftOutSign !== undefined,
        isSign: sign !== undefined
      }
      letters.push({ font, size: height, ...character, shift: shiftBefore, left, right, bottom })
    }
    text = Util.transform(text, [1, 0, 0, 1, advance, 0])
  }

  for (const [index, operator] of fnArray.entries()) {
    const values = argsArray[index]
    pageMatrix = matrixAfter(operator, values)
    if (operator === OPS.save || operator === OPS.paintFormXObjectBegin) saved.push({ ...state })
    if (operator === OPS.restore || operator === OPS.paintFormXObjectEnd) state = saved.pop() ?? state
    if (operator === OPS.beginText) startLine([1, 0, 0, 1, 0, 0])
    if (operator === OPS.setFont) [state.font, state.size] = values
    if (operator === OPS.setCharSpacing) state.character = values[0]
    if (operator === OPS.setWordSpacing) state.word = values[0]
    if (operator === OPS.setHScale) state.scale = values[0] / 100
    if (operator === OPS.setTextRise) state.rise = values[0]
    if (operator === OPS.setLeading) state.leading = values[0]
    if (operator === OPS.setLeadingMoveText) state.leading = -values[1]
    if (operator === OPS.setTextMatrix) startLine(Array.from({ ...values[0], length: 6 }))
    if (operator === OPS.moveText || operator === OPS.setLeadingMoveText) moveLine(values[0], values[1])
    if (operator === OPS.nextLine) moveLine(0, -state.leading)
    if (operator === OPS.showText) show(values[0])
  }
  return letters
}

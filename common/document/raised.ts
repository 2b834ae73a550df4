// Writes raised and lowered characters in one line, as LaTeX does, so that "126³" can't be read as 1263.

export const raise = (text: string) => mark("^", text)
export const lower = (text: string) => mark("_", text)

/** Closes the mark before a digit that stands on the line again, which would seem to belong to it: "^{1}126". */
export const closeMark = (marked: string, next: string) =>
  /^.\d$/.test(marked) && next !== "" ? `${marked[0]}{${marked[1]}}` : marked

/** Blanks stay outside of the mark. */
const mark = (sign: string, text: string) =>
  text.replace(/\S(.*\S)?/su, (marked) => sign + (/^.$/su.test(marked) ? marked : `{${marked}}`))

/** Returns how text is written that a style places higher or lower than its line. */
export function markOfAlignment(verticalAlign: string, isSmaller: boolean) {
  if (verticalAlign === "super") return raise
  if (verticalAlign === "sub") return lower
  // In the same size, these place pictures and buttons.
  const shift = verticalAlign === "text-top" ? 1 : Number.parseFloat(verticalAlign)
  if (!isSmaller || !shift) return undefined
  return shift > 0 ? raise : lower
}

/** KaTeX sets each exponent, index, numerator and denominator on a line of its own, 2.7 or 3 em below this position. */
export function markOfKatex(style: string | null | undefined) {
  const [, distance] = /^top:-([234]\.\d+)em/.exec(style ?? "") ?? []
  return distance === undefined ? undefined : Number(distance) > 2.75 ? raise : lower
}

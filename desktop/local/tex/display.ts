// The rows of a displayed formula in its source. amsmath reads a whole display before it sets the first row, so TeX records
// them all at the line of the \end.

export interface Display {
  endLine: number
  /** The line at which each row begins. */
  rows: number[]
}

const DISPLAYS = /\\begin\{((?:align|alignat|flalign|gather|multline)\*?|split)\}(?:\{\d+\})?([^]*?\\end\{\1\})/g
/** A `\\` with what belongs to it, any other command or a comment as a whole, and else single characters. */
const TOKENS = /\\\\\*?(?:\[[^\]\n]*\])?|\\(?:[a-z]+|.)|%.*|\n|\S/gi

/** The display that a line belongs to. */
export function displayAt(text: string, line: number): Display | undefined {
  const endOf = (lines: number) => text.split("\n", lines).join("\n").length
  const [start, end] = [endOf(line - 1), endOf(line)]
  const found = [...text.matchAll(DISPLAYS)].find(({ 0: all, index }) => index < end && index + all.length > start)
  if (!found) return undefined

  const [all, , body = ""] = found
  const rows: number[] = []
  let bodyLine = text.slice(0, found.index + all.length - body.length).split("\n").length
  let depth = 0
  let isBetweenRows = true
  for (const [token] of body.matchAll(TOKENS)) {
    if (token === "\n") bodyLine++
    else if (token.startsWith("\\\\") && depth === 0) isBetweenRows = true
    else if (!token.startsWith("%")) {
      if (isBetweenRows) rows.push(bodyLine)
      isBetweenRows = false
      if (token === "{" || token === "\\begin") depth++
      if (token === "}" || token === "\\end") depth--
    }
  }
  return { endLine: bodyLine, rows }
}

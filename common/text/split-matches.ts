interface Piece {
  readonly text: string
  /** Undefined between two matches. */
  readonly match?: RegExpExecArray
}

/** Splits a text into the matches of a global pattern and what stands between them. Empty pieces are left out. */
export function splitMatches(text: string, pattern: RegExp): readonly Piece[] {
  const pieces: Piece[] = []
  let end = 0
  for (const match of text.matchAll(pattern)) {
    pieces.push({ text: text.slice(end, match.index) }, { text: match[0], match })
    end = match.index + match[0].length
  }
  pieces.push({ text: text.slice(end) })
  return pieces.filter((piece) => piece.text !== "")
}

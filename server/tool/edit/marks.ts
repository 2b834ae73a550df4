// Models replace typographic marks by plain ones: “绿地” becomes "绿地", "——" becomes "--", and a full-width blank becomes a
// usual one.

const variants: Readonly<Record<string, string>> = {
  '"': "'“”‘’„‟‚‛＂＇「」『』",
  "-": "‐‑‒–—―−－",
  " ": "\u00a0\u2002\u2003\u2009\u202f\u3000",
  ",": "、",
  ".": "。",
  "(": "〔",
  ")": "〕",
  "[": "【",
  "]": "】"
}
const plainMarks = new Map(
  Object.entries(variants).flatMap(([mark, others]) => Array.from(others, (other) => [other, mark] as const))
)
/** Full-width signs have the order of ASCII. */
const fullWidthOffset = "！".charCodeAt(0) - "!".charCodeAt(0)
const marks = new RegExp(`[-${variants["-"]}]+|…+|[.。]{3,}|[${[...plainMarks.keys()].join("")}！-～]`, "g")

/** Returns one character for each mark, however long it is. */
function toPlain(mark: string) {
  if (/^(…|[.。]{3})/.test(mark)) return "…"
  return plainMarks.get(mark[0]!) ?? (mark > "~" ? String.fromCharCode(mark.charCodeAt(0) - fullWidthOffset) : mark[0]!)
}

export const withPlainMarks = (text: string) => text.replace(marks, toPlain)

/** Also ignores how letters are encoded, such as "é" and the ligature "ﬁ". "m²" stays different from "m2". */
export const plainForm = (text: string) =>
  withPlainMarks(text).replace(/\p{L}\p{M}*/gu, (letter) => letter.normalize("NFKC"))

/** Returns the text with plain marks, and a function that converts an offset in it to one in the original text. */
export function plainWithOffsets(text: string) {
  /** The offsets behind marks that were shortened, in both texts. */
  const ends = [{ inPlain: 0, inOriginal: 0 }]
  const plain = text.replace(marks, (mark, start: number) => {
    const sign = toPlain(mark)
    if (mark.length > 1) {
      const last = ends.at(-1)!
      const unchangedLength = start - last.inOriginal
      ends.push({ inPlain: last.inPlain + unchangedLength + sign.length, inOriginal: start + mark.length })
    }
    return sign
  })
  const originalOffset = (offset: number) => {
    let low = 0
    for (let high = ends.length; high - low > 1;) {
      const middle = (low + high) >> 1
      if (ends[middle]!.inPlain <= offset) low = middle
      else high = middle
    }
    const { inPlain, inOriginal } = ends[low]!
    return inOriginal + offset - inPlain
  }
  return { plain, originalOffset }
}

// Joins accents with their letters, and strokes with their signs. TeX sets them as separate characters, so the text of a PDF
// has "M¨uller", and "a̸ = b" for "a ≠ b".

const COMBINING: Record<string, string> = {
  "`": "\u0300",
  "´": "\u0301",
  ˆ: "\u0302",
  "˜": "\u0303",
  "¯": "\u0304",
  "˘": "\u0306",
  "˙": "\u0307",
  "¨": "\u0308",
  "˚": "\u030A",
  "˝": "\u030B",
  ˇ: "\u030C",
  "¸": "\u0327"
}

/** "`" counts as an accent only within a word. At the start, it is a quotation mark. */
export const joinAccents = (text: string) =>
  text
    .replace(/((?<=\p{L})`|[´ˆ˜¯˘˙¨˚˝ˇ¸])(\p{sc=Latin})/gu, (_, accent: string, letter: string) =>
      `${letter === "ı" ? "i" : letter}${COMBINING[accent]}`.normalize()
    )
    .replace(/(?<!\p{Sm}) ?\u0338 ?(\p{Sm})/gu, (_, sign: string) => ` ${sign}\u0338`.normalize())

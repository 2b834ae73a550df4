// Joins accents with their letters. TeX sets an accent as a separate character, so the text of a PDF has "M¨uller".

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
  joinSlashes(text).replace(/((?<=\p{L})`|[´ˆ˜¯˘˙¨˚˝ˇ¸])(\p{sc=Latin})/gu, (_, accent: string, letter: string) =>
    `${letter === "ı" ? "i" : letter}${COMBINING[accent]}`.normalize()
  )

/** TeX strikes out a sign by a slash before it. Without the slash, x ≠ y would say the opposite. */
const joinSlashes = (text: string) =>
  text.replace(/(?<!\p{Sm}) ?\u0338 ?(\p{Sm})/gu, (_, sign: string) => ` ${sign}\u0338`.normalize())

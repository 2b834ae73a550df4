// Joins accents with their letters, and signs with their other half. TeX sets each as a separate character, so the text of a
// PDF has "M¨uller".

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

const MARKS = String.raw`[\u0300-\u0337\u0339-\u036f\u20d0-\u20dc]+`
const FORMULA_LETTER = String.raw`[ℎ\u{1d400}-\u{1d7ff}]`
const MARK = new RegExp(MARKS, "u")
const MARKS_BEFORE_LETTER = new RegExp(`(${MARKS})(\\s*${FORMULA_LETTER})(${FORMULA_LETTER}*)`, "gu")
const MARK_BEHIND_SIGN = new RegExp(`(?:^|[^\\p{L}\\p{M}])${MARKS}(?:$|\\s*${FORMULA_LETTER})`, "u")
const LAST_MARKS = new RegExp(`${MARKS}$`, "u")
const FIRST_LETTER = new RegExp(`^\\s*${FORMULA_LETTER}`, "u")

/** TeX draws the accents of formulas in Unicode fonts before their letters, so that x − ȳ becomes x −̄ y. */
export function moveAccents<Item extends { str: string }>(items: readonly Item[]) {
  if (!items.some(({ str }) => MARK.test(str)) || !items.some(({ str }) => MARK_BEHIND_SIGN.test(str))) return items
  const moved = items.map((item) => ({ ...item }))
  for (const [index, item] of moved.entries()) {
    const [marks] = LAST_MARKS.exec(item.str) ?? []
    const next = marks && moved.slice(index + 1).find(({ str }) => str.trim() !== "")
    if (next && FIRST_LETTER.test(next.str)) {
      item.str = item.str.slice(0, -marks.length)
      next.str = marks + next.str
    }
    item.str = item.str.replace(MARKS_BEFORE_LETTER, placeMarks)
  }
  return moved
}

/** A long arrow above several letters is drawn as many short ones. */
const placeMarks = (_: string, marks: string, first: string, others: string) =>
  marks.length > 1 && new Set(marks).size === 1 ? first + others + marks[0] : first + marks + others

/** "`" counts as an accent only within a word. At the start, it is a quotation mark. */
export const joinAccents = (text: string) =>
  joinSigns(joinSlashes(text)).replace(
    /((?<=\p{L})`|[´ˆ˜¯˘˙¨˚˝ˇ¸])(\p{sc=Latin})/gu,
    (_, accent: string, letter: string) => `${letter === "ı" ? "i" : letter}${COMBINING[accent]}`.normalize()
  )

/** TeX strikes out a sign by a slash before it. Without the slash, x ≠ y would say the opposite. */
const joinSlashes = (text: string) =>
  text.replace(/(?<!\p{Sm}) ?\u0338[ \n]?(\p{Sm})/gu, (_, sign: string) => ` ${sign}\u0338`.normalize())

/** Signs that TeX draws of two others, and the degree sign, which is a raised ring. */
const DRAWN_OF_TWO: readonly [drawn: RegExp, sign: string][] = [
  [/↦ ?−*→/g, "↦"],
  [/∼ ?=/g, "≅"],
  [/ ?\/ ?∈/g, " ∉"],
  [/(?<=\d ?)\^[◦∘○]/g, "°"]
]
const SECOND_HALF = /[→∼∈◦∘○]/

const joinSigns = (text: string) =>
  SECOND_HALF.test(text) ? DRAWN_OF_TWO.reduce((joined, [drawn, sign]) => joined.replace(drawn, sign), text) : text

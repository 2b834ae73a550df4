// Writes numbers as Word does in front of paragraphs: 3, iv, c, 三, ③.

interface Numerals {
  /**
   * The position of each character is its digit, so zero must stand first.
   */
  digits: string
  /** What follows the digits of ones, tens, hundreds and thousands. */
  units: readonly string[]
  /** Whether ten is written as one ten, as on cheques. */
  isLegal?: boolean
}

const SIMPLE: Numerals = { digits: "零一二三四五六七八九", units: ["", "十", "百", "千"] }
/**
 * The order matters: toRoman takes the sizes from the largest down, and pairs such as cm must come
 * before the smaller d.
 */
const ROMAN = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1
})

const toCircled = fromList("①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳")

/** By the names of Word's formats. All others are written as 1, 2, 3. */
const FORMATS: Record<string, (value: number) => string> = {
  decimalZero: (value) => String(value).padStart(2, "0"),
  decimalFullWidth: (value) => String(value).replace(/\d/g, (digit) => String.fromCodePoint(0xff10 + Number(digit))),
  numberInDash: (value) => `- ${value} -`,
  // The rule decides, not the last digit alone: 21 gives 21st, but 11 gives 11th.
  ordinal: (value) => `${value}${{ one: "st", two: "nd", few: "rd" }[ORDINALS.select(value) as string] ?? "th"}`,
  lowerRoman: toRoman,
  upperRoman: (value) => toRoman(value).toUpperCase(),
  lowerLetter: toLetters,
  upperLetter: (value) => toLetters(value).toUpperCase(),
  chineseCounting: toChinese,
  chineseCountingThousand: toChinese,
  taiwaneseCounting: toChinese,
  taiwaneseCountingThousand: toChinese,
  japaneseCounting: toChinese,
  ideographDigital: toChineseDigits,
  taiwaneseDigital: toChineseDigits,
  japaneseDigitalTenThousand: toChineseDigits,
  chineseLegalSimplified: (value) =>
    toChinese(value, { digits: "零壹贰叁肆伍陆柒捌玖", units: ["", "拾", "佰", "仟"], isLegal: true }),
  ideographLegalTraditional: (value) =>
    toChinese(value, { digits: "零壹貳參肆伍陸柒捌玖", units: ["", "拾", "佰", "仟"], isLegal: true }),
  ideographTraditional: fromList("甲乙丙丁戊己庚辛壬癸"),
  ideographZodiac: fromList("子丑寅卯辰巳午未申酉戌亥"),
  ideographEnclosedCircle: fromList("㊀㊁㊂㊃㊄㊅㊆㊇㊈㊉"),
  decimalEnclosedCircle: toCircled,
  decimalEnclosedCircleChinese: toCircled,
  decimalEnclosedFullstop: fromList("⒈⒉⒊⒋⒌⒍⒎⒏⒐⒑⒒⒓⒔⒕⒖⒗⒘⒙⒚⒛"),
  decimalEnclosedParen: fromList("⑴⑵⑶⑷⑸⑹⑺⑻⑼⑽⑾⑿⒀⒁⒂⒃⒄⒅⒆⒇")
}
const ORDINALS = new Intl.PluralRules("en", { type: "ordinal" })

/** Larger numbers would be endless in letters. */
const MAX_VALUE = 9999

export function formatNumber(value: number, format: string) {
  if (format === "none") return ""
  // The range is checked before a format sees the number: toLetters would find no letter for 0,
  // and toChinese has units for four digits only.
  return value < 1 || value > MAX_VALUE ? String(value) : (FORMATS[format]?.(value) ?? String(value))
}

function fromList(characters: string) {
  // Lists start at 1. Past their last sign, the plain number is written, such as 21 after ⑳.
  return (value: number) => characters[value - 1] ?? String(value)
}

function toRoman(value: number) {
  let rest = value
  // For 14, x fits once and leaves 4, then iv fits once and leaves 0: xiv.
  return ROMAN.map(([numeral, size]) => {
    const count = Math.floor(rest / size)
    rest %= size
    return numeral.repeat(count)
  }).join("")
}

const LETTERS = "abcdefghijklmnopqrstuvwxyz"

/** After z comes aa, then bb. */
function toLetters(value: number) {
  // For 28, the remainder of 27 by 26 picks b, and 28 / 26 rounded up repeats it twice: bb.
  return LETTERS[(value - 1) % LETTERS.length]!.repeat(Math.ceil(value / LETTERS.length))
}

function toChinese(value: number, { digits, units, isLegal = false }: Numerals = SIMPLE) {
  // Reversed, the index of a digit is its power of ten. A zero gets no unit, a run of zeros
  // shrinks to one, and zeros at the end vanish: 1005 becomes 一千零五, and 110 becomes 一百一十.
  const text = Array.from(String(value), Number)
    .reverse()
    .map((digit, power) => digits[digit]! + (digit === 0 ? "" : units[power]!))
    .reverse()
    .join("")
    .replace(/零+/g, "零")
    .replace(/零$/, "")
  // Only a leading ten loses its one: 12 is 十二, but 112 stays 一百一十二.
  return isLegal ? text : text.replace(/^一十/, "十")
}

function toChineseDigits(value: number) {
  // Replaces digit by digit without units, so 105 becomes 一〇五.
  return String(value).replace(/\d/g, (digit) => "〇一二三四五六七八九"[Number(digit)]!)
}

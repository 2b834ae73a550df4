// Writes the number in a spreadsheet's cell for a reader who calculates with it.

import { format, isDateFormat } from "numfmt"

/** Spreadsheets calculate with this many digits. Those behind are noise, as in 0.30000000000000004. */
const PRECISION = 15
/** Workbooks from old Macs count the days from 1904 on, not from 1900. */
const DAYS_TO_1904 = 1462
/** Files name the American order, but Excel shows the one of the system. */
const SYSTEM_DATE = /^m\/d\/yy(?= |$)/
/** Digits and percent signs in a unit, such as "×10³" or "H2O", aren't part of the number. They are moved here meanwhile. */
const LITERALS_START = 0xe000

/** Returns the stored value with the unit that the cell shows. Dates and amounts of money are returned as shown. */
export function numberText(value: number, pattern: string, isFrom1904 = false) {
  if (pattern === "General") return toExact(value)
  if (isDateFormat(pattern)) return dateText(value, pattern, isFrom1904) || toExact(value)
  const readable = pattern
    // The language of a currency would change the decimal point.
    .replace(/(\[\$[^\]-]*)-[^\]]*\]/g, "$1]")
    .replace(/"[^"]*"/g, (literal) => moveCharacters(literal, /[\d%]/g, LITERALS_START))
  return moveCharacters(exactText(value, show(value, readable)), /[\u{e000}-\u{e0ff}]/gu, -LITERALS_START)
}

function dateText(value: number, pattern: string, isFrom1904: boolean) {
  if (/\[[hms]+\]/i.test(pattern)) return show(value, pattern)
  const days = isFrom1904 ? value + DAYS_TO_1904 : value
  const readable = pattern.replace(SYSTEM_DATE, "yyyy/m/d").replace("上午/下午", "[$-804]AM/PM")
  return days < 0 ? "" : show(days, readable)
}

const show = (value: number, pattern: string) =>
  format(pattern, value, { throws: false, invalid: "", overflow: "", nbsp: false }).trim()

const moveCharacters = (text: string, characters: RegExp, distance: number) =>
  text.replace(characters, (character) => String.fromCodePoint(character.codePointAt(0)! + distance))

function exactText(value: number, shown: string) {
  const isPercentage = shown.includes("%")
  const scaled = isPercentage ? value * 100 : value
  const exact = toExact(scaled) + (isPercentage ? "%" : "")
  const numbers = shown.match(/\d[\d,]*(\.\d+)?(E[+-]\d+)?/g) ?? []
  const [number = ""] = numbers
  // A format can show words in place of a number.
  if (numbers.length === 0) return /\p{L}/u.test(shown) ? shown : exact
  // Numbers such as 007 and 138-1234-5678 are names.
  if ((numbers.length > 1 || /^0\d/.test(number)) && Number(numbers.join("")) === value) return shown
  // Some formats show negative numbers in red or in parentheses, or a number of thousands.
  const isRounded = numbers.length === 1 && isRoundingOf(Math.abs(scaled), number) && shown.includes("-") === value < 0
  if (!isRounded) return exact
  return /\p{Sc}/u.test(shown) ? shown : shown.replace(number, toExact(Math.abs(scaled)))
}

const toExact = (value: number) => String(Number(value.toPrecision(PRECISION)))

function isRoundingOf(value: number, shown: string) {
  const [, decimals = "", exponent = "0"] = /^[^.E]*(?:\.(\d+))?(?:E(.*))?$/.exec(shown) ?? []
  const unit = 10 ** (Number(exponent) - decimals.length)
  return Math.abs(Number(shown.replaceAll(",", "")) - value) <= unit * 0.501
}

// Writes the number in a spreadsheet's cell for a reader who calculates with it.

import { format, isDateFormat } from "numfmt"

/** Spreadsheets calculate with this many digits. Those behind are noise, as in 0.30000000000000004. */
const PRECISION = 15
/** Workbooks from old Macs count the days from 1904 on, not from 1900. */
const DAYS_TO_1904 = 1462
/** Files name the American order, but Excel shows the one of the system. */
const SYSTEM_DATE = /^m\/d\/yy(?= |$)/
const INVALID = "?"
/** Digits and percent signs in a unit, such as "×10³" or "H2O", aren't part of the number. They are moved here meanwhile. */
const LITERALS_START = 0xe000

interface Calendar {
  isFrom1904: boolean
}

/** Writes a number as the cell shows it. */
export function shownNumber(value: number, pattern: string, { isFrom1904 }: Calendar) {
  if (pattern === "General") return toExact(value)
  // The language of a currency would change the decimal point.
  if (!isDateFormat(pattern)) return formatNumber(value, pattern.replace(/(\[\$[^\]-]*)-[^\]]*\]/g, "$1]"))
  if (/\[[hms]+\]/i.test(pattern)) return formatNumber(value, pattern)
  const days = isFrom1904 ? value + DAYS_TO_1904 : value
  if (days < 0) return toExact(value)
  return formatNumber(days, pattern.replace(SYSTEM_DATE, "yyyy/m/d").replace("上午/下午", "[$-804]AM/PM"))
}

/** Returns the plain number if the format is invalid. */
function formatNumber(value: number, pattern: string) {
  const shown = format(pattern, value, { throws: false, nbsp: false, invalid: INVALID, overflow: INVALID })
  return shown === INVALID ? toExact(value) : shown.trim()
}

/** Writes a number as it is stored, with the unit that the cell shows. Dates and amounts of money are written as shown. */
export function exactNumber(value: number, pattern: string, calendar: Calendar) {
  if (pattern === "General" || isDateFormat(pattern)) return shownNumber(value, pattern, calendar)
  const readable = pattern.replace(/"[^"]*"/g, (literal) => moveCharacters(literal, /[\d%]/g, LITERALS_START))
  const shown = shownNumber(value, readable, calendar)
  return moveCharacters(exactText(value, shown), /[\u{e000}-\u{e0ff}]/gu, -LITERALS_START)
}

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

// Extracts the text of spreadsheets, with what a cell's display leaves out: digits, raised characters and comments.

import { type CellObject, SSF, utils } from "@e965/xlsx"
import { textIn } from "#common/document/office-text.ts"
import { parseXml } from "#common/document/xml.ts"
import { withOfficeErrors } from "#common/office/container.ts"
import { parseWorkbook } from "#common/office/workbook.ts"

/** Spreadsheets calculate with this many digits. Those behind are noise, as in 0.30000000000000004. */
const PRECISION = 15

/** Returns the name of each sheet, and the texts of its cells, separated by tabs. */
export const sheetTexts = (source: Uint8Array | string) =>
  withOfficeErrors(() => {
    const { SheetNames: names, Sheets: sheets } = parseWorkbook(source)
    return names.map((name) => {
      const sheet = sheets[name]!
      for (const [place, cell] of Object.entries(sheet)) {
        const text = place.startsWith("!") ? "" : contentOf(cell) + commentsOf(cell)
        if (text) Object.assign(cell, { t: "s", v: text, w: text })
      }
      return { title: name, text: utils.sheet_to_csv(sheet, { FS: "\t", blankrows: false }) }
    })
  })

function contentOf({
  t: type,
  v: value,
  w: shown = String(value ?? ""),
  f: formula,
  r: richText,
  z: format
}: CellObject) {
  // Programs other than Excel save formulas without their results.
  if (type === "z") return formula ? `=${formula}` : ""
  if (type === "n" && typeof value === "number") return numberText(value, shown, String(format ?? "General"))
  return richText?.includes("vertAlign") ? textIn(parseXml(`<si>${richText}</si>`)) : shown
}

/** Returns the stored value with the unit that the cell shows. Dates and amounts of money are returned as shown. */
function numberText(value: number, shown: string, format: string) {
  if (SSF.is_date(format) || /\p{Sc}/u.test(shown)) return shown
  const numbers = shown.match(/\d[\d,]*(\.\d+)?(E[+-]\d+)?/g) ?? []
  // A format can show words in place of a number.
  if (numbers.length === 0 && /\p{L}/u.test(shown)) return shown
  const [number = ""] = numbers
  const size = Math.abs(value) * (shown.includes("%") ? 100 : 1)
  const isRounded = numbers.length === 1 && isRoundingOf(size, number) && shown.includes("-") === value < 0
  if (!isRounded) return toExact(value)
  // Numbers such as 007 are names.
  return /^0\d/.test(number) ? shown : shown.trim().replace(number, toExact(size))
}

const toExact = (value: number) => String(Number(value.toPrecision(PRECISION)))

/** Formats may also show thousands, or a fraction. */
function isRoundingOf(value: number, shown: string) {
  const [, decimals = "", exponent = "0"] = /^[^.E]*(?:\.(\d+))?(?:E(.*))?$/.exec(shown) ?? []
  const unit = 10 ** (Number(exponent) - decimals.length)
  return Math.abs(Number(shown.replaceAll(",", "")) - value) <= unit * 0.501
}

const commentsOf = ({ c: comments = [] }: CellObject) =>
  comments
    .map(({ a: author, t: text, T: isThreaded }) => {
      const name = author ? fromXml(author) : "?"
      const comment = isThreaded ? fromXml(text) : text
      // Excel begins the text of a note with the name too.
      const ownText = comment.startsWith(`${name}:`) ? comment.slice(name.length + 1) : comment
      return `{>>${name}: ${ownText.trim().replace(/\s+/g, " ")}<<}`
    })
    .join("")

/** The package returns some texts as the bytes of the XML, one character for each. */
function fromXml(text: string) {
  const isDecoded = /[^\0-\u{ff}]/u.test(text)
  const xml = isDecoded ? text : new TextDecoder().decode(Uint8Array.from(text, (byte) => byte.charCodeAt(0)))
  return parseXml(`<t>${xml}</t>`)?.text ?? xml
}

// Extracts the text from the XML of office files.

import { formulaText, UNREADABLE_FORMULA } from "#common/document/formula/formula.ts"
import { fromSymbolFont } from "#common/document/symbol-font.ts"
import { crossOut, LOWERED, RAISED, writeMarks } from "#common/document/text-marks.ts"
import { child, children, isOn, type TextOverride, type XmlElement } from "#common/document/xml.ts"

/**
 * Skipped elements: "Fallback" repeats a text box for old programs, the settings of styles contain tab elements, and "rPh"
 * and "rt" tell how to pronounce the characters.
 */
const SKIPPED = new Set(["Fallback", "pPr", "rPr", "sectPr", "rPh", "rt"])
const CELLS = new Set(["tc", "sdt", "customXml"])
const BREAKS: Record<string, string> = { tab: "\t", ptab: "\t", br: "\n", cr: "\n", noBreakHyphen: "-" }
/** Programs write the characters of symbol fonts as private ones, or as the letters that are in their places. */
const SIGNS = /[\u{f020}-\u{f0ff}]/gu
const SIGNS_AND_LETTERS = /[!-\u{ff}\u{f020}-\u{f0ff}]/gu
/** The elements whose characters can be raised. The others are marks, such as those of footnotes. */
const CHARACTERS = new Set(["t", "delText", "sym", "noBreakHyphen"])

/** Reads tracked changes as if they were accepted. */
const acceptChanges: TextOverride = ({ name }) => (name === "moveFrom" || name === "del" ? "" : undefined)

export function textIn(element: XmlElement | undefined, overrideText = acceptChanges): string {
  if (!element || SKIPPED.has(element.name)) return ""
  const inner = () => innerText(element, overrideText)
  const replacement = overrideText(element, inner)
  if (replacement !== undefined) return replacement
  switch (element.name) {
    case "t":
      return element.text
    case "sym":
      return fromSymbolFont(Number.parseInt(element.attributes["char"] ?? "", 16), element.attributes["font"])
    case "tr":
      return rowText(element, overrideText)
    case "oMath":
      return formulaText(element, "$", overrideText)
    case "oMathPara":
      return children(element, "oMath")
        .map((formula) => formulaText(formula, "$$", overrideText))
        .join("\n")
    case "object":
      return child(element, "OLEObject")?.attributes["ProgID"]?.startsWith("Equation") ? UNREADABLE_FORMULA : inner()
    case "AlternateContent":
      // New versions have an element of their own for emoji and some symbols.
      return inner() || textIn(child(child(element, "Fallback"), "t"))
    case "txbxContent":
      return `\n${inner().trimEnd()}`
    case "p":
      return `${inner()}\n`
    default:
      return BREAKS[element.name] ?? inner()
  }
}

function innerText(element: XmlElement, overrideText: TextOverride) {
  if (element.name === "r") return runText(element, overrideText)
  const text = element.children.map((each) => textIn(each, overrideText)).join("")
  return element.name === "p" || element.name === "si" ? writeMarks(text) : text
}

function runText(run: XmlElement, overrideText: TextOverride) {
  const properties = child(run, "rPr")
  if (isOn(properties, "vanish")) return ""
  const shift = shiftOf(properties)
  const letterFont = symbolFont(child(properties, "rFonts")?.attributes["ascii"] ?? typefaceOf(properties, "latin"))
  // Slides can name a font that is only for signs, also in a run of ordinary letters.
  const font = letterFont ?? symbolFont(typefaceOf(properties, "sym"))
  const text = run.children
    .map((each) => {
      const text = textIn(each, overrideText)
      if (!CHARACTERS.has(each.name)) return text
      const readable = text.replace(letterFont ? SIGNS_AND_LETTERS : SIGNS, (character) =>
        fromSymbolFont(character.codePointAt(0)!, font)
      )
      return shift ? readable.replace(/./gsu, `${shift}$&`) : readable
    })
    .join("")
  // Slides have an attribute for it, documents an element.
  const isCrossedOut =
    isOn(properties, "strike") ||
    isOn(properties, "dstrike") ||
    /^(sng|dbl)Strike$/.test(properties?.attributes["strike"] ?? "")
  return isCrossedOut ? crossOut(text) : text
}

/** Documents and workbooks name the shift, slides give it in thousandths of a percent. */
function shiftOf(properties: XmlElement | undefined) {
  const align = child(properties, "vertAlign")?.attributes["val"]
  const baseline = Number.parseFloat(properties?.attributes["baseline"] ?? "0")
  if (align === "superscript" || baseline > 0) return RAISED
  return align === "subscript" || baseline < 0 ? LOWERED : undefined
}

const typefaceOf = (properties: XmlElement | undefined, name: string) => child(properties, name)?.attributes["typeface"]

/** Returns the font if its characters are symbols in place of letters. */
const symbolFont = (font = "") => (/^(Symbol|Wingdings( [23])?|Webdings)$/i.test(font) ? font : undefined)

/** Puts a table row on one line, so that a number and its label stay in the same passage. */
function rowText(row: XmlElement, overrideText: TextOverride) {
  const cells = row.children.filter(({ name }) => CELLS.has(name))
  const skipped = columnCount(child(child(row, "trPr"), "gridBefore")) ?? 0
  const texts = cells.map((cell) => toLine(textIn(cell, overrideText)) + "\t".repeat(columnsOf(cell) - 1))
  return `${"\t".repeat(skipped)}${texts.join("\t")}\n`
}

/** Leaves single blanks alone, as the text of a table within tables passes here for each of them. */
const toLine = (text: string) => text.trim().replace(/\s{2,}|[^\S ]/g, " ")

/** A cell of a Word table can cover several columns. On slides, each of them has a cell of its own. */
const columnsOf = (cell: XmlElement) => columnCount(child(child(cell, "tcPr"), "gridSpan")) || 1

/** Word's tables have at most 63 columns. A damaged file can name any number. */
function columnCount(property: XmlElement | undefined) {
  const count = Number.parseInt(property?.attributes["val"] ?? "", 10)
  return count >= 0 && count <= 63 ? count : undefined
}

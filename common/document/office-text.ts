// Extracts the text from the XML of office files.

import { codePoint } from "dingbat-to-unicode"
import { formulaText } from "#common/document/formula/formula.ts"
import { lower, raise } from "#common/document/raised.ts"
import { child, children, type TextOverride, type XmlElement } from "#common/document/xml.ts"

/**
 * Skipped elements: "Fallback" repeats a text box for old programs, the settings of styles contain tab elements, and "rPh"
 * tells how to pronounce a cell.
 */
const SKIPPED = new Set(["Fallback", "pPr", "rPr", "sectPr", "rPh"])
const CELLS = new Set(["tc", "sdt", "customXml"])
const BREAKS: Record<string, string> = { tab: "\t", br: "\n", cr: "\n", noBreakHyphen: "-" }
/** The elements whose characters can be raised. The others are marks, such as those of footnotes. */
const CHARACTERS = new Set(["t", "delText", "sym", "noBreakHyphen"])
/** Stand before each raised or lowered character until the paragraph is complete, because Word splits words into runs. */
const [RAISED, LOWERED] = ["\u{f0001}", "\u{f0002}"]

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
    case "p":
      return `${inner()}\n`
    default:
      return BREAKS[element.name] ?? inner()
  }
}

function innerText(element: XmlElement, overrideText: TextOverride) {
  if (element.name === "r") return runText(element, overrideText)
  const text = element.children.map((each) => textIn(each, overrideText)).join("")
  return element.name === "p" || element.name === "si" ? writeShifts(text) : text
}

function runText(run: XmlElement, overrideText: TextOverride) {
  const shift = shiftOf(run)
  const font = fontOf(run)
  return run.children
    .map((each) => {
      const text = textIn(each, overrideText)
      if (!CHARACTERS.has(each.name)) return text
      const readable = text.replace(font ? /[!-\u{ff}\u{f020}-\u{f0ff}]/gu : /[\u{f020}-\u{f0ff}]/gu, (character) =>
        fromSymbolFont(character.codePointAt(0)!, font)
      )
      return shift ? readable.replace(/./gsu, `${shift}$&`) : readable
    })
    .join("")
}

/** Documents and workbooks name the shift, slides give it in thousandths of a percent. */
function shiftOf(run: XmlElement) {
  const properties = child(run, "rPr")
  const align = child(properties, "vertAlign")?.attributes["val"]
  const baseline = Number(properties?.attributes["baseline"] ?? 0)
  if (align === "superscript" || baseline > 0) return RAISED
  return align === "subscript" || baseline < 0 ? LOWERED : undefined
}

const writeShifts = (text: string) =>
  text
    .replace(/(?:\u{f0001}.)+/gsu, (marked) => raise(marked.replaceAll(RAISED, "")))
    .replace(/(?:\u{f0002}.)+/gsu, (marked) => lower(marked.replaceAll(LOWERED, "")))

/** Returns the run's font if its characters are symbols in place of letters. */
function fontOf(run: XmlElement) {
  const properties = child(run, "rPr")
  const font = child(properties, "rFonts")?.attributes["ascii"] ?? child(properties, "sym")?.attributes["typeface"]
  return font !== undefined && /^(Symbol|Wingdings( [23])?|Webdings)$/i.test(font) ? font : undefined
}

/** Programs write the codes of these fonts as they are, or from U+F000 on. */
const fromSymbolFont = (code: number, font = "Symbol") =>
  codePoint(font, code >= 0xf000 ? code - 0xf000 : code)?.string ?? (code > 0 ? String.fromCodePoint(code) : "")

/** Puts a table row on one line, so that a number and its label stay in the same passage. */
function rowText(row: XmlElement, overrideText: TextOverride) {
  const cells = row.children.filter(({ name }) => CELLS.has(name))
  return `${cells.map((cell) => textIn(cell, overrideText).trim().replace(/\s+/g, " ")).join("\t")}\n`
}

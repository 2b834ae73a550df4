// Writes into a Word document what the library for its preview leaves out, or shows otherwise than Word: the numbers of
// headings and lists, formulas, fields and symbols. The assistant reads the same.

import katex from "katex"
import { UNREADABLE_FORMULA } from "#common/document/formula/formula.ts"
import { textIn } from "#common/document/office-text.ts"
import { createCompleter } from "#common/document/word/complete.ts"
import { readStyles } from "#common/document/word/styles.ts"
import { child, parseXml, type Place, type XmlElement } from "#common/document/xml.ts"
import { escapeHtml } from "#common/text/html.ts"
import { packMarkup } from "#renderer/content/artifact/office/packed-markup.ts"

interface Edit extends Place {
  xml: string
}

const PIECES = /(\$\$?)((?:\\.|[^\\$])+)\1|[_^].+|[^$_^]+|./gsu
/** The most characters of formulas that are typeset, which takes fifty times their length. The others stay LaTeX. */
const MAX_LATEX = 300_000
/** Characters that have an element of their own. */
const CHARACTERS = new Set(["sym", "noBreakHyphen"])

/** Takes the parts of the document with its lists and styles, and returns a function for those with text. */
export function createTextWriter(numbering = "", stylesXml = "") {
  const lists = parseXml(numbering)
  const styles = readStyles(parseXml(stylesXml))
  let room = MAX_LATEX

  /** Typesets the formulas in a text. */
  const toMarkup = (text: string) =>
    text.replace(PIECES, (piece, signs?: string, latex?: string) => {
      const isFormula = latex !== undefined || /^[_^]/.test(piece)
      if (isFormula) room -= piece.length
      return isFormula && room >= 0
        ? toMathML(latex ?? piece, signs === "$$" || piece.includes("\\tag"))
        : escapeHtml(piece)
    })

  return (source: string) => {
    const xml = source.replaceAll("\r\n", "\n")
    const places = new Map<XmlElement, Place & { name: string }>()
    const root = parseXml(xml, (element, { start, end }) => {
      places.set(element, { start, end, name: element.name })
      // For text boxes, the library takes the version for old programs.
      if (element.name === "AlternateContent") element.children = child(element, "Fallback")?.children ?? []
    })
    if (!root) return source
    createCompleter(lists, styles)(root)

    const edits: Edit[] = []
    const sourceOf = (element: XmlElement | undefined) => {
      const { start = 0, end = 0 } = (element && places.get(element)) ?? {}
      return xml.slice(start, end)
    }

    function writeNumber(number: XmlElement, paragraph: XmlElement) {
      const properties = child(paragraph, "pPr")
      const { end = 0 } = (properties && places.get(properties)) ?? {}
      if (!end) return
      const pageBreak = findLeadingBreak(paragraph)
      if (pageBreak) edits.push({ ...places.get(pageBreak)!, xml: "" })
      const format = sourceOf(child(properties, "rPr")) + sourceOf(pageBreak)
      edits.push({ start: end, end, xml: runXml(number.text, format) })
    }

    function editText(element: XmlElement) {
      if (element.name === "r") raiseByStyle(element)
      for (const each of element.children) {
        const place = places.get(each)
        if (!place) writeNumber(each, element)
        else if (each.name === "oMath" || each.name === "oMathPara") {
          edits.push({ ...place, xml: runXml(packMarkup(toMarkup(textIn(each)))) })
        } else if (CHARACTERS.has(each.name)) {
          edits.push({ ...place, xml: textXml(textIn(each)) })
        } else if (each.name !== place.name || isUnreadableFormula(each)) {
          edits.push({ ...place, xml: "" })
          // The library skips the runs of a field's code.
          const { end } = places.get(element)!
          const text = each.text || textIn(each)
          if (text) edits.push({ start: end, end, xml: runXml(packMarkup(toMarkup(text))) })
        } else if (!/^[pr]Pr$/.test(each.name)) editText(each)
      }
    }

    /** The library ignores that a style raises or lowers characters. */
    function raiseByStyle(run: XmlElement) {
      const properties = child(run, "rPr")
      const style = child(properties, "rStyle")
      const align = child(properties, "vertAlign")
      if (!style || !align || places.has(align) || child(properties, "position") || !child(run, "t")) return
      const { end } = places.get(style)!
      edits.push({ start: end, end, xml: `<w:vertAlign w:val="${escapeHtml(align.attributes["val"] ?? "")}"/>` })
    }

    editText(root)
    return applyEdits(xml, edits)
  }
}

/** Finds where Word has begun a page with this paragraph. Behind the number, the library would separate the two. */
function findLeadingBreak(paragraph: XmlElement) {
  const run = paragraph.children.find(({ name, children }) => name !== "pPr" && children.length > 0)
  const content = run?.name === "r" ? run.children.find(({ name }) => name !== "rPr") : undefined
  return content?.name === "lastRenderedPageBreak" ? content : undefined
}

/** Its picture has a format that browsers don't show. */
const isUnreadableFormula = (element: XmlElement) => element.name === "object" && textIn(element) === UNREADABLE_FORMULA

/** The styles of the document would tear apart KaTeX's other markup. */
const toMathML = (latex: string, displayMode: boolean) =>
  katex
    .renderToString(latex, {
      output: "mathml",
      displayMode,
      throwOnError: false,
      errorColor: "inherit",
      strict: false,
      maxSize: 20
    })
    // In HTML, letters and operators can't contain other elements.
    .replace(/<m[io]\b[^>]*>(?=<)/g, "<mrow>")
    .replace(/(?<=<\/m\w+>)<\/m[io]>/g, "</mrow>")

function applyEdits(xml: string, edits: readonly Edit[]) {
  let at = 0
  const pieces = edits
    .toSorted((one, other) => one.start - other.start)
    .map(({ start, end, xml: written }) => {
      const piece = xml.slice(at, start) + written
      at = end
      return piece
    })
  return pieces.join("") + xml.slice(at)
}

const runXml = (text: string, format = "") => `<w:r>${format}${textXml(text)}</w:r>`
const textXml = (text: string) => `<w:t xml:space="preserve">${escapeHtml(text)}</w:t>`

// Writes into a Word document what the library for its preview leaves out, or shows otherwise than Word: the numbers of
// headings and lists, formulas, fields and symbols. The assistant reads the same.

import katex from "katex"
import { UNREADABLE_FORMULA } from "#common/document/formula/formula.ts"
import { textIn } from "#common/document/office-text.ts"
import { createCompleter } from "#common/document/word/complete.ts"
import { readStyles } from "#common/document/word/styles.ts"
import { child, parseXml, type Place, type XmlElement } from "#common/document/xml.ts"
import { escapeHtml } from "#common/html.ts"

interface Edit extends Place {
  xml: string
}

/** Stand around text that can contain formulas until the document is rendered. */
const [START, END] = ["\u{f0010}", "\u{f0011}"]
const PIECES = /(\$\$?)((?:\\.|[^\\$])+)\1|[_^].+|[^$_^]+|./gsu
/** Characters that have an element of their own. */
const CHARACTERS = new Set(["sym", "noBreakHyphen"])

/** Takes the parts of the document with its lists and styles, and returns a function for those with text. */
export function createTextWriter(numbering = "", stylesXml = "") {
  const lists = parseXml(numbering)
  const styles = readStyles(parseXml(stylesXml))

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
    function editText(element: XmlElement) {
      for (const each of element.children) {
        const place = places.get(each)
        if (!place) {
          const properties = child(element, "pPr")
          const { end = 0 } = (properties && places.get(properties)) ?? {}
          const mark = child(properties, "rPr")
          const format = mark && places.get(mark)
          if (end)
            edits.push({ start: end, end, xml: runXml(each.text, format && xml.slice(format.start, format.end)) })
        } else if (each.name === "oMath" || each.name === "oMathPara") {
          edits.push({ ...place, xml: runXml(START + textIn(each) + END) })
        } else if (CHARACTERS.has(each.name)) {
          edits.push({ ...place, xml: textXml(textIn(each)) })
        } else if (each.name !== place.name || isUnreadableFormula(each)) {
          edits.push({ ...place, xml: "" })
          // The library skips the runs of a field's code.
          const { end } = places.get(element)!
          const text = each.text || textIn(each)
          if (text) edits.push({ start: end, end, xml: runXml(START + text + END) })
        } else if (!/^[pr]Pr$/.test(each.name)) editText(each)
      }
    }
    editText(root)
    return applyEdits(xml, edits)
  }
}

/** Its picture has a format that browsers don't show. */
const isUnreadableFormula = (element: XmlElement) => element.name === "object" && textIn(element) === UNREADABLE_FORMULA

/** Typesets the formulas of the rendered document. */
export function showFormulas(body: Element) {
  const walker = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) if (walker.currentNode.nodeValue?.startsWith(START)) texts.push(walker.currentNode as Text)
  for (const text of texts) {
    const element = document.createElement("span")
    element.innerHTML = text.data
      .slice(START.length, -END.length)
      .replace(PIECES, (piece, signs?: string, latex?: string) =>
        latex || /^[_^]/.test(piece) ? toMathML(latex ?? piece, signs === "$$") : escapeHtml(piece)
      )
    text.replaceWith(element)
  }
}

/** The styles of the document would tear apart KaTeX's other markup. */
const toMathML = (latex: string, displayMode: boolean) =>
  katex
    .renderToString(latex, { output: "mathml", displayMode, throwOnError: false, strict: false, maxSize: 20 })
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

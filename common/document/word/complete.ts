// Writes into the text of a Word document what only its styles, lists and fields say.

import { textIn } from "#common/document/office-text.ts"
import { createFieldWriter } from "#common/document/word/fields.ts"
import { createNumbering } from "#common/document/word/numbering.ts"
import { completeRuns } from "#common/document/word/runs.ts"
import type { Styles } from "#common/document/word/styles.ts"
import { child, isOn, type XmlElement } from "#common/document/xml.ts"

/** Returns a function that must be called for each part of the document, and first for its body. */
export function createCompleter(numbering: XmlElement | undefined, styles: Styles) {
  const numberOf = createNumbering(numbering, styles)

  return function complete(element: XmlElement, writeFields = createFieldWriter()) {
    let start: XmlElement | undefined
    for (const each of element.children) {
      if (each.name === "p") {
        for (const run of completeRuns(each, styles)) writeFields(run)
        start ??= each
        // Without its mark, a paragraph runs into the next one, whose number stands before both.
        if (hasMark(each)) {
          writeNumber(start, numberOf(each))
          start = undefined
        } else if (start === each && !/\S/.test(textIn(start))) start = undefined
      }
      // It repeats a text box, whose paragraphs would be counted twice.
      if (each.name !== "Fallback") complete(each, writeFields)
    }
  }
}

/** Whether the mark at the end of the paragraph is printed: it can be deleted, moved away or hidden. */
function hasMark(paragraph: XmlElement) {
  const mark = child(child(paragraph, "pPr"), "rPr")
  const isHidden = isOn(mark, "vanish") && !isOn(mark, "specVanish")
  return !isHidden && !child(mark, "del") && !child(mark, "moveFrom")
}

function writeNumber(paragraph: XmlElement, number: string) {
  if (number) paragraph.children.unshift({ name: "t", attributes: {}, children: [], text: `${number} ` })
}

// Opens a Word document, and writes into its text what only its styles, lists and fields say.

import { textIn } from "#common/document/office-text.ts"
import { openParts } from "#common/document/parts.ts"
import { createFieldWriter } from "#common/document/word/fields.ts"
import { createNumbering } from "#common/document/word/numbering.ts"
import { completeRuns } from "#common/document/word/runs.ts"
import { readStyles } from "#common/document/word/styles.ts"
import { child, isOn, type XmlElement } from "#common/document/xml.ts"
import type { Budget } from "#common/document/zip.ts"

export interface WordDocument {
  body: XmlElement
  /** Returns another part, by the type of its relationship: "footnotes", "comments", "styles". */
  part: (type: string) => XmlElement | undefined
}

/** The elements at whose end the text of their text boxes is written. A deleted box has to stay in the deletion. */
const BOX_HOLDERS = new Set(["p", "ins", "del", "moveFrom", "moveTo"])

export async function openWord(bytes: Uint8Array, budget: Budget): Promise<WordDocument> {
  const { read, relationships } = await openParts(bytes, budget)
  const path = relationships("").find(({ type }) => type === "officeDocument")?.path
  const body = read(path)
  if (path === undefined || body?.name !== "document") throw new Error(budget.damaged)
  const related = relationships(path)
  const readPart = (wanted: string) => read(related.find(({ type }) => type === wanted)?.path)
  const styles = readStyles(readPart("styles"))
  const numberOf = createNumbering(readPart("numbering"), styles)

  function complete(element: XmlElement, writeFields = createFieldWriter(), outerBoxes?: XmlElement[]) {
    const boxes = !outerBoxes || BOX_HOLDERS.has(element.name) ? [] : outerBoxes
    let start: XmlElement | undefined
    element.children = element.children.filter((each) => {
      // It repeats a text box, whose paragraphs would be counted twice.
      if (each.name === "Fallback") return false
      if (each.name === "p") {
        for (const run of completeRuns(each, styles)) writeFields(run)
        start ??= each
        // Without its mark, a paragraph runs into the next one, whose number stands before both.
        if (hasMark(each)) {
          writeNumber(start, numberOf(each))
          start = undefined
        } else if (!/\S/.test(textIn(start))) start = undefined
      }
      complete(each, writeFields, boxes)
      if (each.name === "txbxContent") boxes.push(each)
      return each.name !== "txbxContent"
    })
    if (boxes !== outerBoxes) element.children.push(...boxes)
    return element
  }

  complete(body)
  return {
    body,
    part(type) {
      const root = readPart(type)
      return root && complete(root)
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

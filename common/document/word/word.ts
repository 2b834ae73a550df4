// Opens a Word document.

import { openParts } from "#common/document/parts.ts"
import { createCompleter } from "#common/document/word/complete.ts"
import { readStyles } from "#common/document/word/styles.ts"
import type { XmlElement } from "#common/document/xml.ts"
import type { Budget } from "#common/document/zip.ts"

export interface WordDocument {
  body: XmlElement
  /** Returns another part, by the type of its relationship: "footnotes", "comments", "styles". */
  part: (type: string) => XmlElement | undefined
}

/** The elements at whose end the text of their text boxes is written. A deleted box has to stay in the deletion. */
const BOX_HOLDERS = new Set(["p", "ins", "del", "moveFrom", "moveTo"])

export async function openWord(bytes: Uint8Array, budget: Budget): Promise<WordDocument> {
  const { root: body, related, read } = await openParts(bytes, budget, "word/document.xml")
  const readPart = (wanted: string) => read(related.find(({ type }) => type === wanted)?.path)
  const complete = createCompleter(readPart("numbering"), readStyles(readPart("styles")))

  function prepare(root: XmlElement) {
    complete(root)
    moveTextBoxes(root, [])
    return root
  }

  prepare(body)
  return {
    body,
    part(type) {
      const root = readPart(type)
      return root && prepare(root)
    }
  }
}

/** Text boxes are anchored anywhere in a paragraph, and would tear its text or number apart. */
function moveTextBoxes(element: XmlElement, outerBoxes: XmlElement[]) {
  const boxes = BOX_HOLDERS.has(element.name) ? [] : outerBoxes
  for (const each of element.children) {
    // It repeats a text box for old programs.
    if (each.name !== "Fallback") moveTextBoxes(each, boxes)
    if (each.name === "txbxContent") boxes.push(each)
  }
  if (boxes.length > 0) element.children = element.children.filter(({ name }) => name !== "txbxContent")
  if (boxes !== outerBoxes) element.children.push(...boxes)
}

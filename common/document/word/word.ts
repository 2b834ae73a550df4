// Opens a Word document.

import { createGraphicReader } from "#common/document/graphic.ts"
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
  const { root: body, related, read, relationships } = await openParts(bytes, budget, "word/document.xml")
  const findPart = (wanted: string) => related.find(({ type }) => type === wanted)?.path
  const readPart = (wanted: string) => read(findPart(wanted))
  const complete = createCompleter(readPart("numbering"), readStyles(readPart("styles")))

  function prepare(root: XmlElement, ownParts = related) {
    complete(root)
    writeGraphics(root, createGraphicReader(read, ownParts))
    moveTextBoxes(root, [])
    return root
  }

  prepare(body)
  return {
    body,
    part(type) {
      const root = readPart(type)
      return root && prepare(root, relationships(findPart(type)!))
    }
  }
}

/** Turns charts and diagrams into text boxes, which they resemble. */
function writeGraphics(element: XmlElement, graphicText: (element: XmlElement) => string | undefined) {
  for (const each of element.children) {
    const text = graphicText(each)
    if (text === undefined) writeGraphics(each, graphicText)
    else Object.assign(each, { name: "txbxContent", children: [{ name: "t", attributes: {}, children: [], text }] })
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

// Opens a Word document, and writes into its text what only its styles and lists say.

import { openParts } from "#common/document/parts.ts"
import { createNumbering } from "#common/document/word/numbering.ts"
import { readStyles, type Styles, valueOf } from "#common/document/word/styles.ts"
import { child, children, type XmlElement } from "#common/document/xml.ts"
import type { Budget } from "#common/document/zip.ts"

export interface WordDocument {
  body: XmlElement
  /** Returns another part, by the type of its relationship: "footnotes", "comments", "styles". */
  part: (type: string) => XmlElement | undefined
}

/** Raised by fewer half points, a character only looks better. */
const MIN_SHIFT = 4

export async function openWord(bytes: Uint8Array, budget: Budget): Promise<WordDocument> {
  const { read, relationships } = await openParts(bytes, budget)
  const path = relationships("").find(({ type }) => type === "officeDocument")?.path
  const body = read(path)
  if (path === undefined || body?.name !== "document") throw new Error(budget.damaged)
  const related = relationships(path)
  const readPart = (wanted: string) => read(related.find(({ type }) => type === wanted)?.path)
  const styles = readStyles(readPart("styles"))
  const numberOf = createNumbering(readPart("numbering"), styles)

  function complete(element: XmlElement): XmlElement {
    const runs = children(element, "r")
    const hasBaseline = runs.some((run) => positionOf(run) === 0)
    for (const run of runs) completeRun(run, styles, hasBaseline)
    if (element.name === "p") writeNumber(element, numberOf)
    // It repeats a text box, whose paragraphs would be counted twice.
    for (const each of element.children) if (each.name !== "Fallback") complete(each)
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

function writeNumber(paragraph: XmlElement, numberOf: (paragraph: XmlElement) => string) {
  const mark = child(child(paragraph, "pPr"), "rPr")
  // The number of a deleted paragraph passes to the next one.
  const number = child(mark, "del") || child(mark, "moveFrom") ? "" : numberOf(paragraph)
  if (number) paragraph.children.unshift({ name: "t", attributes: {}, children: [], text: `${number} ` })
}

/** Writes into the run whether its characters are raised or lowered by a style or by their position. */
function completeRun(run: XmlElement, styles: Styles, hasBaseline: boolean) {
  const properties = child(run, "rPr")
  if (!properties || child(properties, "vertAlign")) return
  const style = styles(valueOf(properties, "rStyle")).find((each) => valueOf(child(each, "rPr"), "vertAlign"))
  const position = hasBaseline ? positionOf(run) : 0
  const byPosition = position > 0 ? "superscript" : "subscript"
  const val = valueOf(child(style, "rPr"), "vertAlign") ?? (position === 0 ? undefined : byPosition)
  if (val) properties.children.push({ name: "vertAlign", attributes: { val }, children: [], text: "" })
}

function positionOf(run: XmlElement) {
  const position = Number(valueOf(child(run, "rPr"), "position") ?? 0)
  return Math.abs(position) < MIN_SHIFT ? 0 : position
}

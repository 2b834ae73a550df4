// Extracts the text of slides, with their charts and diagrams and the speaker's notes.

import { createGraphicReader } from "#common/document/graphic.ts"
import { textIn } from "#common/document/office-text.ts"
import { openParts } from "#common/document/parts.ts"
import { child, children, type TextOverride, type XmlElement } from "#common/document/xml.ts"
import type { Budget } from "#common/document/zip.ts"

/** Returns the text of each slide, in the order in which they are shown. */
export async function readSlides(bytes: Uint8Array, budget: Budget) {
  const {
    root: presentation,
    related: parts,
    read,
    relationships
  } = await openParts(bytes, budget, "ppt/presentation.xml")

  function slideText(slide: string) {
    const related = relationships(slide)
    const graphicText = createGraphicReader(read, related)
    const overrideText: TextOverride = (element) => {
      // The number of the slide would look like one of its own.
      const isSlideNumber = element.name === "fld" && element.attributes["type"] === "slidenum"
      return isSlideNumber ? "" : graphicText(element)
    }
    const page = read(slide)
    const isHidden = /^(0|false)$/.test(page?.attributes["show"] ?? "")
    const notes = notesIn(read(related.find(({ type }) => type === "notesSlide")?.path))
    const text = [textIn(page, overrideText), notes && `[Notes]\n${notes}`].join("\n")
    return isHidden ? `[Hidden]\n${text}` : text
  }

  const order = children(child(presentation, "sldIdLst"), "sldId").map(({ attributes }) => attributes["id"])
  return parts
    .filter(({ type }) => type === "slide")
    .sort((one, other) => order.indexOf(one.id) - order.indexOf(other.id))
    .map((slide) => slideText(slide.path))
}

/** The other shapes of the notes are a picture of the slide, its number and the date. */
const notesIn = (page: XmlElement | undefined) =>
  children(child(child(page, "cSld"), "spTree"), "sp")
    .filter((shape) => child(child(child(shape, "nvSpPr"), "nvPr"), "ph")?.attributes["type"] === "body")
    .map((shape) => textIn(shape))
    .join("")
    .trim()

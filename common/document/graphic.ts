// Reads the charts and diagrams (SmartArt) of documents and slides, which are parts of their own.

import { chartText } from "#common/document/chart.ts"
import { textIn } from "#common/document/office-text.ts"
import type { Parts, Relationship } from "#common/document/parts.ts"
import { child, children, type XmlElement } from "#common/document/xml.ts"

/** The other points of a diagram are its lines and the places of its texts. */
const TEXT_POINTS = new Set([undefined, "node", "asst"])

/** Returns a function that returns undefined for elements that aren't a chart or diagram. */
export function createGraphicReader(read: Parts["read"], related: readonly Relationship[]) {
  const partOf = (id: string | undefined) => read(related.find((each) => each.id === id)?.path)

  function diagramText(data: XmlElement | undefined) {
    const extensions = children(child(data, "extLst"), "ext")
    const drawingID = extensions.map((each) => child(each, "dataModelExt")?.attributes["relId"]).find(Boolean)
    const drawing = partOf(drawingID)
    // Lines and arrows are shapes with an empty text.
    if (drawing) return textIn(drawing).replace(/\n+/g, "\n")
    return children(child(data, "ptLst"), "pt")
      .filter(({ attributes }) => TEXT_POINTS.has(attributes["type"]))
      .flatMap((point) => children(child(point, "t"), "p"))
      .map((paragraph) => textIn(paragraph))
      .join("")
  }

  /** A damaged file can show the same graphic any number of times. */
  const texts = new Map<string, string>()
  function textOf(id: string, toText: (part: XmlElement | undefined) => string) {
    const text = texts.get(id) ?? toText(partOf(id))
    texts.set(id, text)
    return text
  }

  return ({ name, attributes: { id, dm = "" } }: XmlElement) => {
    if (name === "chart" && id) return textOf(id, chartText)
    return name === "relIds" ? textOf(dm, diagramText) : undefined
  }
}

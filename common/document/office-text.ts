// Extracts the text from the XML of office files.

import type { XmlElement } from "#common/document/xml.ts"

/** Returns the text for some elements, and undefined for those that are read as usual. */
type TextOverride = (element: XmlElement, inner: () => string) => string | undefined

/**
 * Skipped elements: "Fallback" repeats a text box for old programs, and the settings of styles contain tab elements.
 */
const SKIPPED = new Set(["Fallback", "pPr", "rPr", "sectPr"])
const CELLS = new Set(["tc", "sdt", "customXml"])
const BREAKS: Record<string, string> = { tab: "\t", br: "\n", cr: "\n", noBreakHyphen: "-" }

/** Reads tracked changes as if they were accepted. The text of other deletions has an element of its own. */
const acceptChanges: TextOverride = ({ name }) => (name === "moveFrom" ? "" : undefined)

export function textIn(element: XmlElement | undefined, overrideText = acceptChanges): string {
  if (!element || SKIPPED.has(element.name)) return ""
  const inner = () => element.children.map((child) => textIn(child, overrideText)).join("")
  const replacement = overrideText(element, inner)
  if (replacement !== undefined) return replacement
  if (element.name === "t") return element.text
  if (element.name === "tr") return rowText(element, overrideText)
  const text = BREAKS[element.name] ?? inner()
  return element.name === "p" ? `${text}\n` : text
}

/** Puts a table row on one line, so that a number and its label stay in the same passage. */
function rowText({ children }: XmlElement, overrideText: TextOverride) {
  const cells = children.filter(({ name }) => CELLS.has(name))
  return `${cells.map((cell) => textIn(cell, overrideText).trim().replace(/\s+/g, " ")).join("\t")}\n`
}

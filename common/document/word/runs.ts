// Completes the runs of a paragraph, which are its pieces of text with the same format.

import { textIn } from "#common/document/office-text.ts"
import { type Styles, valueOf } from "#common/document/word/styles.ts"
import { child, type XmlElement } from "#common/document/xml.ts"

/** Raised by fewer half points, a character only looks better. */
const MIN_SHIFT = 4
/** Formulas have runs of their own kind. */
const NO_RUNS = new Set(["p", "pPr", "oMath", "oMathPara"])

/** Writes into each run the format that its style gives it, and whether its position raises or lowers its characters. */
export function completeRuns(paragraph: XmlElement, styles: Styles) {
  const runs = runsIn(paragraph)
  for (const run of runs) inheritFormat(child(run, "rPr"), styles)
  const shifted = runs.filter((run) => positionOf(run) !== 0)
  // A line that is raised as a whole has no raised characters.
  if (shifted.length === 0 || runs.every((run) => shifted.includes(run) || !/\S/.test(textIn(run)))) return runs
  for (const run of shifted) {
    const properties = child(run, "rPr")!
    const val = positionOf(run) > 0 ? "superscript" : "subscript"
    if (!child(properties, "vertAlign"))
      properties.children.push({ name: "vertAlign", attributes: { val }, children: [], text: "" })
  }
  return runs
}

/** Runs can be inside of links and tracked changes. Those of text boxes belong to other paragraphs. */
function runsIn(element: XmlElement, runs: XmlElement[] = []) {
  for (const each of element.children) {
    if (each.name === "r") runs.push(each)
    else if (!NO_RUNS.has(each.name)) runsIn(each, runs)
  }
  return runs
}

function inheritFormat(properties: XmlElement | undefined, styles: Styles) {
  for (const style of styles(valueOf(properties, "rStyle")))
    for (const inherited of child(style, "rPr")?.children ?? []) {
      const own = child(properties, inherited.name)
      if (!own) properties!.children.push(inherited)
      // Chinese versions write an element for the font that only names the language.
      else if (own.name === "rFonts") own.attributes = { ...inherited.attributes, ...own.attributes }
    }
}

function positionOf(run: XmlElement) {
  const position = Number.parseFloat(valueOf(child(run, "rPr"), "position") ?? "0")
  return Math.abs(position) < MIN_SHIFT ? 0 : position
}

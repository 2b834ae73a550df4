// Extracts the text of office files in new and old formats: documents with their tables, text boxes and notes,
// presentations, and spreadsheets.

import { readOldDocument } from "#common/office/old-document.ts"
import { readOldSlides } from "#common/office/old-slides.ts"
import { isContainer, isText } from "#common/office/signature.ts"
import { sheetTexts } from "#common/office/workbook.ts"
import { readableText } from "#desktop/cloud/import/encoding.ts"
import { officeFailure } from "#desktop/cloud/import/office-failure.ts"
import { type XmlElement, parseXml } from "#desktop/cloud/import/sheet/xlsx/xml.ts"
import { type Budget, listZip, readZipEntries } from "#desktop/cloud/import/zip.ts"
import { ParseFailure } from "#desktop/local/knowledge/parse/failure.ts"
import { say } from "#desktop/local/say.ts"

const DOCUMENT_PARTS = ["word/document.xml", "word/footnotes.xml", "word/endnotes.xml"]
const SLIDE = /^ppt\/slides\/slide(\d+)\.xml$/
const BUDGET: Budget = {
  limit: 256 * 1024 * 1024,
  tooLarge: say("unpacked"),
  damaged: say("damaged")
}
/**
 * Skipped elements: "Fallback" repeats a text box for old programs, and the settings of styles contain tab elements.
 */
const SKIPPED = new Set(["Fallback", "pPr", "rPr", "sectPr"])
const ROW_SETTINGS = new Set(["tblPrEx", "trPr", "extLst"])
const BREAKS: Record<string, string> = { tab: "\t", br: "\n", cr: "\n", noBreakHyphen: "-" }

export const documentText = (bytes: Uint8Array) =>
  explained(async () => {
    if (isContainer(bytes)) return Object.values(await readOldDocument(bytes)).join("\n")
    const parts = await partsOf(bytes, (name) => DOCUMENT_PARTS.includes(name))
    if (!parts.has("word/document.xml")) throw new Error(BUDGET.damaged)
    return DOCUMENT_PARTS.map((name) => textIn(parts.get(name))).join("\n")
  })

/** Returns the text of each slide. */
export const slideTexts = (bytes: Uint8Array) =>
  explained(async () => {
    if (isContainer(bytes)) return readOldSlides(bytes).map(({ title, texts }) => [title, ...texts].join("\n"))
    const parts = await partsOf(bytes, (name) => SLIDE.test(name))
    if (parts.size === 0) throw new Error(BUDGET.damaged)
    const numberOf = (name: string) => Number(SLIDE.exec(name)?.[1])
    return [...parts].sort(([one], [other]) => numberOf(one) - numberOf(other)).map(([, slide]) => textIn(slide))
  })

/** Returns the text of each sheet. */
export const tableTexts = (bytes: Uint8Array) =>
  explained(async () => {
    if (isText(bytes)) return sheetTexts(readableText(bytes))
    // Throws if the unpacked file would exceed the budget.
    if (!isContainer(bytes)) await listZip(bytes, BUDGET)
    return sheetTexts(bytes)
  })

async function explained<Text>(read: () => Promise<Text>) {
  try {
    return await read()
  } catch (error) {
    const message = error instanceof Error ? error.message : BUDGET.damaged
    throw new ParseFailure(officeFailure(error) ?? message, { cause: error })
  }
}

async function partsOf(bytes: Uint8Array, isWanted: (name: string) => boolean) {
  const files = (await listZip(bytes, BUDGET)).filter(({ name }) => isWanted(name))
  const contents = await readZipEntries(files, BUDGET)
  return new Map([...contents].map(([name, xml]) => [name, parseXml(xml.toString())]))
}

function textIn(element: XmlElement | undefined): string {
  if (!element || SKIPPED.has(element.name)) return ""
  if (element.name === "t") return element.text
  if (element.name === "tr") return rowText(element)
  const text = BREAKS[element.name] ?? element.children.map(textIn).join("")
  return element.name === "p" ? `${text}\n` : text
}

/** Puts a table row on one line, so that a number and its label stay in the same passage. */
function rowText({ children }: XmlElement) {
  const cells = children.filter(({ name }) => !ROW_SETTINGS.has(name))
  return `${cells.map((cell) => textIn(cell).trim().replace(/\s+/g, " ")).join("\t")}\n`
}

// Extracts the text of office files in new and old formats: documents with their tables, text boxes and notes,
// presentations, and spreadsheets.

import { DocumentFailure, type DocumentFlaw, MAX_CHARACTERS } from "#common/document/failure.ts"
import { textIn } from "#common/document/office-text.ts"
import { textWithRemarks } from "#common/document/remarks.ts"
import { sheetTexts } from "#common/document/sheets.ts"
import { readSlides } from "#common/document/slides.ts"
import { writeMarks } from "#common/document/text-marks.ts"
import { decodeSavedText, savedPageText } from "#common/document/web-page.ts"
import { openWord } from "#common/document/word/word.ts"
import { type Budget, listZip } from "#common/document/zip.ts"
import { readOldDocument } from "#common/old-office/old-document.ts"
import { readOldSlides } from "#common/old-office/old-slides.ts"
import { isOleContainer, isRichText, isText } from "#common/old-office/signature.ts"

/** The messages of the errors that the readers throw. */
const FLAWS = new Map<string, DocumentFlaw>([
  ["password", "locked"],
  ["legacy", "legacy"],
  ["unpacked", "unpacked"],
  // JavaScript's own, for strings of half a billion characters.
  ["Invalid string length", "tooLong"]
])
const BUDGET: Budget = { limit: 256 * 1024 * 1024, tooLarge: "unpacked", damaged: "damaged" }

/** With remarks, the text contains comments and deleted passages, which would disturb a search. */
export const documentText = (bytes: Uint8Array, withRemarks = false) =>
  withDocumentFailures(async () => {
    if (isOleContainer(bytes) || isRichText(bytes)) return oldDocumentText(bytes, withRemarks)
    if (isText(bytes)) return savedPageText(bytes)
    const document = await openWord(bytes, BUDGET)
    if (withRemarks) return textWithRemarks(document)
    return [document.body, document.part("footnotes"), document.part("endnotes")].map((part) => textIn(part)).join("\n")
  })

/** Returns the text of each slide. */
export const slideTexts = (bytes: Uint8Array) =>
  withDocumentFailures(async () => {
    if (isOleContainer(bytes)) return readOldSlides(bytes).map(({ title, texts }) => [title, ...texts].join("\n"))
    return readSlides(bytes, BUDGET)
  })

/** Reading larger workbooks takes up to minutes, and their text is mostly too long. */
const MAX_WHOLE_BYTES = 48 * 1024 * 1024
const FIRST_ROWS = 1000

/** Returns the name and the rows of each sheet. If `mayShorten` is set, a large workbook has only its first rows. */
export const spreadsheetTexts = (bytes: Uint8Array, mayShorten = false) =>
  withDocumentFailures(async () => {
    if (isText(bytes)) return sheetTexts(decodeSavedText(bytes))
    // Throws if the unpacked file would exceed the budget.
    const files = isOleContainer(bytes) ? [] : await listZip(bytes, BUDGET)
    const unpackedBytes = files.reduce((sum, { entry }) => sum + entry.uncompressedSize, 0)
    if (mayShorten && unpackedBytes > MAX_WHOLE_BYTES) return sheetTexts(bytes, FIRST_ROWS)
    const sheets = await sheetTexts(bytes)
    const isTooLong = sheets.reduce((sum, { text }) => sum + text.length, 0) > MAX_CHARACTERS
    return mayShorten && isTooLong ? sheetTexts(bytes, FIRST_ROWS) : sheets
  })

async function withDocumentFailures<Text>(read: () => Promise<Text>) {
  try {
    return await read()
  } catch (error) {
    if (error instanceof DocumentFailure) throw error
    throw new DocumentFailure((error instanceof Error && FLAWS.get(error.message)) || "damaged", error)
  }
}

/** The old format doesn't tell where the notes and comments belong. */
async function oldDocumentText(bytes: Uint8Array, withRemarks: boolean) {
  const { body, textBoxes, footnotes, endnotes, comments } = await readOldDocument(bytes)
  if (!withRemarks) return writeMarks([body, textBoxes, footnotes, endnotes, comments].join("\n"))
  const more = Object.entries({ "Text boxes": textBoxes, Footnotes: footnotes, Endnotes: endnotes, Comments: comments })
  const parts = more.flatMap(([title, text]) => (text.trim() === "" ? [] : [`[${title}]`, text.trim()]))
  return writeMarks([body, ...parts].join("\n"))
}

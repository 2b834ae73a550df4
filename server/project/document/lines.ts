// Writes the text of a document as lines for the model.

import { type DocumentFormat, documentType } from "#common/document/format.ts"
import { UNREADABLE_FORMULA } from "#common/document/formula/formula.ts"
import { UNKNOWN_SIGN } from "#common/document/pdf/sign-names.ts"
import type { DocumentPage, DocumentText } from "#common/document/read.ts"

/** What the first line calls the document, and the headings its pages, unless it has only one. */
const NAMES: Record<DocumentFormat, { readonly whole: string; readonly page: string | undefined }> = {
  pdf: { whole: "a PDF file", page: "Page" },
  word: { whole: "a Word document", page: undefined },
  slides: { whole: "a PowerPoint presentation", page: "Slide" },
  sheets: { whole: "an Excel workbook", page: "Sheet" }
}
const PAGE_NAMES = Object.values(NAMES).flatMap(({ page }) => page ?? [])
/**
 * A paragraph can be longer than the lines that the model gets whole. It is split after a sentence if possible, and never
 * within a number.
 */
const PIECES = /.{1,1000}$|.{1,1000}([。！？；]|[.!?;](?=\s))|.{1,1000}[\s，、]|.{1,1000}(?![\d.])|.{1,1000}/gu

/** The first line says what the others are. */
export function linesOf(name: string, { pages, scanned, unreadable = [], inferred = [], isOld }: DocumentText) {
  const format = documentType(name)?.format ?? "pdf"
  const texts = pages.map((page, index) => withHeading(format, page, index + 1).replace(/.+/g, splitLine))
  const text = texts.join("\n\n")
  const lackingSigns = pages.flatMap((page, index) => (page.text.includes(UNKNOWN_SIGN) ? [index + 1] : []))
  const pictures = scanned.filter((number) => !unreadable.includes(number))
  const notes = [
    `Text of ${NAMES[format].whole}, which edit and write can't change.`,
    ...(pictures.length > 0 ? [`No text, but pictures or a scan: ${pageList(pictures)}.`] : []),
    ...(unreadable.length > 0
      ? [`The text can't be read, because its fonts don't tell the characters: ${pageList(unreadable)}.`]
      : []),
    ...(lackingSigns.length > 0 && format === "pdf"
      ? [`Signs are missing, such as a minus or "<", where ${UNKNOWN_SIGN} stands: ${pageList(lackingSigns)}.`]
      : []),
    ...(inferred.length > 0
      ? [
          `Signs, powers and formulas are guessed, so check a number on the printed page before you quote it: ${pageList(inferred)}.`
        ]
      : []),
    ...(isOld && format === "word" ? ["The automatic numbers of its headings and lists are missing."] : []),
    ...(isOld && format === "slides"
      ? ["Its old format doesn't tell what is raised or lowered, so 10³ may read 103."]
      : []),
    ...(text.includes(UNREADABLE_FORMULA) ? [`${UNREADABLE_FORMULA} is a formula that can't be read.`] : []),
    ...(text.includes("{>>") && format === "sheets" ? ["Comments: {>>author: comment<<}."] : []),
    ...(/\{>>|\{==|\{--/.test(text) && format === "pdf"
      ? ["Remarks: {==marked==}, {--struck out--} and {>>author: comment<<}."]
      : []),
    ...(/\{>>|\{\+\+|\{--/.test(text) && format === "word"
      ? ["Comments: {==passage==}{>>author: comment<<}. Tracked changes: {++inserted++} and {--deleted--}."]
      : []),
    ...(format === "pdf" ? ["Pages are counted from the file's first, whatever numbers are printed on them."] : []),
    // The model gets only the beginning of a long table, and wouldn't know of what is behind it.
    ...(format === "sheets"
      ? [
          "Each line begins with the address of its first cell.",
          ...(pages.some(({ wholeRange }) => wholeRange)
            ? ["The workbook is large, so only its first rows are here: run a program that reads all of it."]
            : []),
          `Amounts of money may be rounded, so calculate with the workbook itself. Sheets: ${placesOf(pages, texts)}.`
        ]
      : [])
  ]
  return `${notes.join(" ")}\n\n${text}\n`
}

/** Begins the next line of a table's row with the tabs of those before, so that its cells keep their columns. */
function splitLine(line: string) {
  let tabs = ""
  return (line.match(PIECES) ?? [])
    .map((piece) => {
      const indent = tabs
      tabs += piece.replace(/[^\t]/g, "")
      return indent + piece
    })
    .join("\n")
}

function placesOf(pages: readonly DocumentPage[], texts: readonly string[]) {
  // The notes are one line. An empty line follows them, and each page.
  let line = 3
  return pages
    .map(({ title, range = "empty", wholeRange, hidden }, index) => {
      const size = range + (wholeRange ? ` of ${wholeRange}` : "")
      const place = `${title} (line ${line}, ${size}${hidden ? `, ${hidden}` : ""})`
      line += texts[index]!.split("\n").length + 1
      return place
    })
    .join(", ")
}

/** Matches the line that begins a page, slide or sheet. */
export const HEADING_PATTERN = `^\\[(${PAGE_NAMES.join("|")}) \\d+(: .*)?\\]$`

function withHeading(format: DocumentFormat, { title, text, hidden }: DocumentPage, number: number) {
  const { page } = NAMES[format]
  if (!page) return text
  return `[${page} ${number}${title ? `: ${title}` : ""}${hidden ? ` (${hidden})` : ""}]\n${text}`
}

const pageList = (numbers: readonly number[]) => `page${numbers.length > 1 ? "s" : ""} ${rangesOf(numbers).join(", ")}`

/** Shortens 1, 2, 3, 7 to 1-3, 7. */
function rangesOf(numbers: readonly number[]) {
  const ranges: { first: number; last: number }[] = []
  for (const number of numbers) {
    const range = ranges.at(-1)
    if (range?.last === number - 1) range.last = number
    else ranges.push({ first: number, last: number })
  }
  return ranges.map(({ first, last }) => (first === last ? `${first}` : `${first}-${last}`))
}

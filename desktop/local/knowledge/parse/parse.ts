// The text of a document, cut into the passages that are searched. Runs in a worker.

import { extname } from "node:path"
import { readableText } from "#desktop/cloud/import/encoding.ts"
import { ParseFailure } from "#desktop/local/knowledge/parse/failure.ts"
import { type Passage, passagesOf } from "#desktop/local/knowledge/parse/passages.ts"
import type { Work } from "#desktop/local/knowledge/parse/work.ts"
import { say } from "#desktop/local/say.ts"

/** What a reader can reach by its offset. */
const MAX_CHARACTERS = 10_000_000
/** Tabs and line ends stay. */
// oxlint-disable-next-line no-control-regex -- They are what it looks for.
const CONTROLS = /[\x00-\x08\x0b-\x1f\x7f]/g
/** What an archive prints onto each page is no longer. */
const LONGEST_STAMP = 200
/** Some fonts have these in place of the ordinary characters, which look the same and are what people type. */
const DOUBLES = /[\u2e80-\u2fdf\uf900-\ufaff]/g

export interface Parsed {
  passages: Passage[]
  /** What the file declares about itself. */
  work: Work
  /** What of the file can't be found, in words for the user. */
  notice?: string
}

export async function parse(name: string, bytes: Uint8Array): Promise<Parsed> {
  const isPdf = extname(name).toLowerCase() === ".pdf"
  const { pages: texts, work = {} } = await read(name, bytes)
  const pages = texts.map(cleaned)
  const scanned = isPdf ? countScanned(pages) : 0
  if (!pages.some((text) => /[\p{L}\p{N}]/u.test(text)) || scanned === pages.length)
    throw new ParseFailure(say(isPdf ? "scan" : "noText"))
  if (pages.reduce((sum, { length }) => sum + length, 0) > MAX_CHARACTERS)
    throw new ParseFailure(say("tooLong", { limit: MAX_CHARACTERS / 10_000 }))
  const passages = passagesOf(pages, isPdf)
  // Fewer may be the blank pages of a book.
  if (scanned * 3 < pages.length) return { passages, work }
  return { passages, work, notice: say("partlyScanned", { pages: pages.length, scanned }) }
}

async function read(name: string, bytes: Uint8Array): Promise<{ pages: string[]; work?: Work }> {
  // The libraries take up to a second to load, for which other files need not wait.
  switch (extname(name).toLowerCase()) {
    case ".pdf":
      return (await import("#desktop/local/knowledge/parse/pdf.ts")).readPdf(bytes)
    case ".docx":
    case ".doc":
      return { pages: [await (await import("#desktop/local/knowledge/parse/office.ts")).documentText(bytes)] }
    case ".pptx":
    case ".ppt":
      return { pages: await (await import("#desktop/local/knowledge/parse/office.ts")).slideTexts(bytes) }
    case ".xlsx":
    case ".xls":
      return { pages: await (await import("#desktop/local/knowledge/parse/office.ts")).tableTexts(bytes) }
    default:
      return { pages: [readableText(bytes)] }
  }
}

const cleaned = (text: string) =>
  text
    .replace(/\r\n?/g, "\n")
    .replace(CONTROLS, "")
    .replace(DOUBLES, (character) => character.normalize("NFKC"))
    .toWellFormed()
    .trim()

/** Archives print their own name and the page's number onto scans, and put a cover before them. */
function countScanned(pages: readonly string[]) {
  const byStamp = Map.groupBy(pages, (text) => text.replace(/[\d\s]/g, ""))
  const isStamp = (text: string, count: number) => text === "" || (text.length <= LONGEST_STAMP && count > 2)
  return [...byStamp].reduce((sum, [text, { length }]) => sum + (isStamp(text, length) ? length : 0), 0)
}

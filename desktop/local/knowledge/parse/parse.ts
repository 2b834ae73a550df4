// Extracts the text of a document, and splits it into passages for the search. Runs in a worker thread.

import { extname } from "node:path"
import { readableText } from "#desktop/cloud/import/encoding.ts"
import { ParseFailure } from "#desktop/local/knowledge/parse/failure.ts"
import { type Passage, passagesOf } from "#desktop/local/knowledge/parse/passages.ts"
import type { Work } from "#desktop/local/knowledge/parse/work.ts"
import { say } from "#desktop/local/say.ts"

/** Clients read on from an offset, which can't be larger than this. */
const MAX_CHARACTERS = 10_000_000
/** Control characters except tabs and line feeds. */
// oxlint-disable-next-line no-control-regex -- They are what it looks for.
const CONTROLS = /[\x00-\x08\x0b-\x1f\x7f]/g
/** The maximum length of the text that an archive prints onto each page of a scan. */
const LONGEST_STAMP = 200
/**
 * Compatibility characters of some Chinese fonts. They look like the ordinary characters, which users type in a search.
 */
const DOUBLES = /[\u2e80-\u2fdf\uf900-\ufaff]/g

export interface Parsed {
  passages: Passage[]
  /** The file's metadata. */
  work: Work
  /** Tells the user which part of the file is not searchable. */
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
  // A smaller share of pages without text is normal: books have blank pages.
  if (scanned * 3 < pages.length) return { passages, work }
  return { passages, work, notice: say("partlyScanned", { pages: pages.length, scanned }) }
}

async function read(name: string, bytes: Uint8Array): Promise<{ pages: string[]; work?: Work }> {
  // Each library takes up to a second to load, so it is loaded only for its formats.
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

/**
 * Counts the pages without text of their own. Archives print their name and a page number onto each page of a scan, and
 * add a cover. So a short text that repeats on more than two pages counts as none.
 */
function countScanned(pages: readonly string[]) {
  const byStamp = Map.groupBy(pages, (text) => text.replace(/[\d\s]/g, ""))
  const isStamp = (text: string, count: number) => text === "" || (text.length <= LONGEST_STAMP && count > 2)
  return [...byStamp].reduce((sum, [text, { length }]) => sum + (isStamp(text, length) ? length : 0), 0)
}

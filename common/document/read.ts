// Reads the text of a document: PDF, office files and plain text. Runs in a worker thread, because a large file takes
// seconds.

import { DocumentFailure, MAX_CHARACTERS } from "#common/document/failure.ts"
import { type DocumentFormat, documentType } from "#common/document/format.ts"
import type { Metadata, PrintedPage } from "#common/document/pdf/pdf.ts"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { isOleContainer } from "#common/old-office/signature.ts"

export interface DocumentPage {
  /** The name of a sheet. */
  title?: string
  /** The cells of a sheet that aren't empty: "B2:F30". */
  range?: string
  /** Set if the sheet has, or may have, more rows than were read. */
  wholeRange?: string
  /** What the program doesn't show of a sheet: "hidden" if it is all of it, or "hidden columns: B, D:F". */
  hidden?: string
  text: string
}

export interface DocumentText {
  /** Pages, slides or sheets. Files in other formats have only one. */
  pages: DocumentPage[]
  /** The numbers of the pages of a PDF that have no text of their own. */
  scanned: number[]
  /** Those among them that have text whose fonts don't tell the characters. */
  unreadable?: number[]
  /** The numbers of the pages of a PDF with formulas whose fonts don't name their signs, so that these can be misread. */
  inferred?: number[]
  /** Whether the file has a format from before 2007, whose readers don't tell what is raised or lowered. */
  isOld?: boolean
  /** The metadata of a PDF. */
  metadata?: Metadata
}

const WRITING = /[\p{L}\p{N}]/u
/** Control characters except tabs and line feeds. */
// oxlint-disable-next-line no-control-regex -- They are what it looks for.
const CONTROL_CHARACTERS = /[\x00-\x08\x0b-\x1f\x7f]/g
/** The maximum length of the text that an archive prints onto each page of a scan. */
const MAX_STAMP_LENGTH = 200
/**
 * Characters that some Chinese fonts draw like ordinary ones, which users type in a search. PDFs that a browser prints
 * contain them.
 */
const LOOKALIKES = /[\u2e80-\u2fdf\u3b35\uf900-\ufaff]/g
/** Those for which Unicode has no compatibility mapping. */
const ORDINARY_CHARACTERS = new Map(
  Array.from(
    "⺒巳⺓幺⺠民⻁虎⻄西⻅见⻆角⻉贝⻋车⻑長⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻪黾⻬齐⻮齿⻰龙㬵胶".matchAll(
      /(.)(.)/gu
    ),
    ([, lookalike, ordinary]) => [lookalike!, ordinary!]
  )
)

type RawText = Pick<DocumentText, "pages" | "metadata"> &
  Partial<Pick<DocumentText, "scanned" | "unreadable" | "inferred">>

interface Options {
  /** For the assistant: includes the comments in a PDF or Word document and its deletions, and only the first rows of a large workbook. */
  withRemarks?: boolean
  /** Called whenever a page of a PDF is finished. */
  onPage?: (() => void) | undefined
}

/** Throws a `DocumentFailure` if there is no text. */
export async function readDocument(name: string, bytes: Uint8Array, options: Options = {}): Promise<DocumentText> {
  const format = documentType(name)?.format
  const raw = format ? await readers[format](bytes, options) : readPlainText(bytes)
  const { pages: rawPages, scanned = [], unreadable = [], inferred = [], metadata } = raw
  // A small file can say that a blank is repeated a billion times. Cleaning such a text needs too much memory.
  if (lengthOf(rawPages) > 2 * MAX_CHARACTERS) throw new DocumentFailure("tooLong")
  const pages = rawPages.map(({ title, text, ...page }) => ({
    ...page,
    ...(title && { title: cleanText(title) }),
    text: cleanText(text)
  }))
  if (!pages.some(({ text }) => WRITING.test(text))) throw new DocumentFailure("noText")
  if (lengthOf(pages) > MAX_CHARACTERS) throw new DocumentFailure("tooLong")
  return {
    pages,
    scanned,
    unreadable,
    inferred,
    ...(isOleContainer(bytes) && { isOld: true }),
    ...(metadata && { metadata })
  }
}

const lengthOf = (pages: readonly DocumentPage[]) => pages.reduce((sum, { text }) => sum + text.length, 0)

/** Each library takes up to a second to load, so it is loaded only for its formats. */
const readers: Record<DocumentFormat, (bytes: Uint8Array, options: Options) => Promise<RawText>> = {
  async pdf(bytes, options) {
    const { readPdf } = await import("#common/document/pdf/pdf.ts")
    const { pages, printed, metadata } = await readPdf(bytes, options)
    const scanned = scannedPages(printed)
    const isRead = (index: number) => printed[index]!.isAnnotated || !scanned.includes(index + 1)
    if (!pages.some((text, index) => isRead(index) && WRITING.test(text))) throw new DocumentFailure("scan")
    const unreadable = scanned.filter((number) => printed[number - 1]!.isUnreadable)
    const inferred = printed.flatMap(({ isInferred }, index) => (isInferred ? [index + 1] : []))
    return { pages: pages.map((text) => ({ text })), scanned, unreadable, inferred, metadata }
  },
  async word(bytes, { withRemarks }) {
    const { documentText } = await import("#common/document/office.ts")
    return { pages: [{ text: await documentText(bytes, withRemarks) }] }
  },
  async slides(bytes) {
    const { slideTexts } = await import("#common/document/office.ts")
    return { pages: (await slideTexts(bytes)).map((text) => ({ text })) }
  },
  async sheets(bytes, { withRemarks }) {
    const { spreadsheetTexts } = await import("#common/document/office.ts")
    return { pages: await spreadsheetTexts(bytes, withRemarks) }
  }
}

const readPlainText = (bytes: Uint8Array): RawText => ({ pages: [{ text: decodeAnyEncoding(bytes) }] })

const cleanText = (text: string) =>
  text
    .replace(/\r\n?/g, "\n")
    .replace(CONTROL_CHARACTERS, "")
    .replace(LOOKALIKES, (character) => ORDINARY_CHARACTERS.get(character) ?? character.normalize("NFKC"))
    .toWellFormed()
    .trimEnd()
    // Keeps tabs, which stand for the empty cells at the beginning of a table.
    .replace(/^[^\S\t]+/, "")

/**
 * Finds the pages without text of their own. Archives print their name and a page number onto each page of a scan, and
 * add a cover. So a short text that repeats on more than two pages counts as none.
 */
function scannedPages(pages: readonly PrintedPage[]) {
  const stampOf = ({ text }: PrintedPage) => text.replace(/[\d\s]/g, "")
  const counts = Map.groupBy(pages, stampOf)
  const isScanned = (page: PrintedPage) => {
    const stamp = stampOf(page)
    return !page.isPlain && (stamp === "" || (stamp.length <= MAX_STAMP_LENGTH && counts.get(stamp)!.length > 2))
  }
  return pages.flatMap((page, index) => (isScanned(page) ? [index + 1] : []))
}

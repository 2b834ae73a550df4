// The text of a document, cut into the passages that are searched. Runs in a worker.

import { extname } from "node:path"
import { docxText } from "./docx.ts"
import { ParseFailure } from "./failure.ts"
import { type Passage, passagesOf } from "./passages.ts"
import { plainText } from "./plain.ts"

/** What a reader can reach by its offset. */
const MAX_CHARACTERS = 10_000_000
/** Tabs and line ends stay. */
// oxlint-disable-next-line no-control-regex -- They are what it looks for.
const CONTROLS = /[\x00-\x08\x0b-\x1f\x7f]/g
/** Some fonts have these in place of the ordinary characters, which look the same and are what people type. */
const DOUBLES = /[\u2e80-\u2fdf\uf900-\ufaff]/g

export async function parse(name: string, bytes: Uint8Array): Promise<Passage[]> {
  const isPdf = extname(name).toLowerCase() === ".pdf"
  const pages = (await pagesOf(name, bytes)).map(cleaned)
  if (!pages.some((text) => /[\p{L}\p{N}]/u.test(text)) || (isPdf && isStamped(pages)))
    throw new ParseFailure(isPdf ? "PDF 里没有文字，可能是扫描件；请先做文字识别（OCR）再加入" : "文件里没有文字")
  if (pages.reduce((sum, { length }) => sum + length, 0) > MAX_CHARACTERS)
    throw new ParseFailure(`文字超过 ${MAX_CHARACTERS / 10_000} 万字，请拆分后再加入`)
  return passagesOf(pages, isPdf)
}

async function pagesOf(name: string, bytes: Uint8Array) {
  switch (extname(name).toLowerCase()) {
    case ".pdf":
      // A second of loading that other files need not wait for.
      return (await import("./pdf.ts")).pdfPages(bytes)
    case ".docx":
      return [await docxText(bytes)]
    default:
      return [plainText(bytes)]
  }
}

const cleaned = (text: string) =>
  text
    .replace(/\r\n?/g, "\n")
    .replace(CONTROLS, "")
    .replace(DOUBLES, (character) => character.normalize("NFKC"))
    .toWellFormed()
    .trim()

/** Archives print their own name and the page's number onto scans. */
function isStamped(pages: readonly string[]) {
  const stamps = new Set(pages.map((text) => text.replace(/[\d\s]/g, "")))
  return pages.length > 2 && stamps.size === 1
}

// Extracts the text of documents that programs and websites save as text under the name .doc: web pages, alone or in an
// archive with their pictures, and Word's XML from before 2007.

import { MarkupParser } from "#common/document/markup.ts"
import { textIn } from "#common/document/office-text.ts"
import { LOWERED, RAISED, writeMarks } from "#common/document/text-marks.ts"
import { parseXml } from "#common/document/xml.ts"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { isWebArchive, isWordXml } from "#common/old-office/signature.ts"

const SKIPPED = new Set(["script", "style", "title", "xml"])
const BLOCKS = new Set("p div h1 h2 h3 h4 h5 h6 li tr br table ul ol pre blockquote".split(" "))
const CHUNK_BYTES = 4096

export function savedPageText(bytes: Uint8Array) {
  const text = decodeSavedText(bytes)
  if (isWordXml(bytes)) return textIn(parseXml(text))
  // Plain text can have the name of a document too.
  return /^\s*</.test(text) ? webPageText(text) : text
}

/** Decodes a text, or the web page in an archive. */
export const decodeSavedText = (bytes: Uint8Array) =>
  decodeAnyEncoding(isWebArchive(bytes) ? pageInArchive(bytes) : bytes)

export function pageInArchive(bytes: Uint8Array) {
  // Each byte becomes a character.
  const source = Array.from({ length: Math.ceil(bytes.length / CHUNK_BYTES) }, (_, index) =>
    String.fromCharCode(...bytes.subarray(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES))
  ).join("")
  const boundary = /boundary="?([^"\r\n;]+)/i.exec(source)?.[1]
  const pages = source.split(`--${boundary}`).filter((part) => /^Content-Type:\s*text\/html/im.test(part))
  // The sheets of a workbook have a page each, and the first one only arranges them.
  const isArranged = /<frameset/i.test(pages[0] ?? "")
  const decoded = (isArranged ? pages.slice(1) : pages.slice(0, 1)).map(decodePart).join("\n")
  return Uint8Array.from(decoded, (character) => character.charCodeAt(0))
}

function decodePart(part: string) {
  const [head, ...paragraphs] = part.trimStart().split(/\r?\n\r?\n/)
  const body = paragraphs.join("\n\n")
  const encoding = /^Content-Transfer-Encoding:\s*(\S+)/im.exec(head!)?.[1]?.toLowerCase()
  if (encoding === "base64") return atob(body.replace(/\s/g, ""))
  return encoding === "quoted-printable" ? unquote(body) : body
}

const unquote = (text: string) =>
  text
    .replace(/=[ \t]*\r?\n/g, "")
    .replace(/=([\da-f]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

function webPageText(html: string) {
  const lines = [""]
  let skippedDepth = 0
  let shift = ""
  const parser = new MarkupParser({
    onopentagname(name) {
      if (SKIPPED.has(name)) skippedDepth++
      if (name === "sup") shift = RAISED
      if (name === "sub") shift = LOWERED
    },
    ontext(text) {
      if (skippedDepth === 0) lines[lines.length - 1] += text.replace(/\s+/g, " ").replace(/\S/gu, `${shift}$&`)
    },
    onclosetag(name) {
      if (SKIPPED.has(name)) skippedDepth--
      if (/^su[bp]$/.test(name)) shift = ""
      if (/^t[dh]$/.test(name)) lines[lines.length - 1] += "\t"
      else if (BLOCKS.has(name)) lines.push("")
    }
  })
  parser.end(html)
  return writeMarks(lines.join("\n"))
}

// The files that XeTeX's driver will put into the PDF. The document names them in specials, of XeTeX's output or of a
// virtual font that comes with the project.

import { CompileFailure, FAILURES } from "#desktop/local/tex/failure.ts"

const BLANK = String.raw`(?:[\s\0]|%[^\r\n]{0,4000}[\r\n])*`
/** The specials that embed a file. Each begins with its length, in one byte or in four. Blanks can be comments. */
const EMBEDDING = new RegExp(
  String.raw`(?:\xef([^])|\xf2([^]{4}))` +
    `(${BLANK}(?:pdf:${BLANK}(?:fstream|image|img|epdf)|psfile|ps:${BLANK}plotfile|postscriptbox|html:))`,
  "gi"
)
/** A longer name is that of a hostile document, which could contain millions of them. */
const MAX_LENGTH = 4000
/** In a PDF string. A backslash before a line break joins the lines. */
const ESCAPED = /\\(?:([0-7]{1,3})|\r?\n|([^]))/g

/** Returns their names as the document gives them, and some words that are no names. */
export function embeddedFiles(output: Buffer) {
  const text = output.toString("latin1")
  const names = new Set<string>()
  for (const { index, 0: beginning, 1: byte, 2: bytes = "", 3: command = "" } of text.matchAll(EMBEDDING)) {
    const length = byte === undefined ? Buffer.from(bytes, "latin1").readUInt32BE() : byte.charCodeAt(0)
    const start = index + beginning.length
    const given = text.slice(start, start - command.length + Math.min(length, MAX_LENGTH))
    const found = /(fstream|image|img|epdf)$/i.test(command)
      ? firstString(given)
      : length > MAX_LENGTH
        ? undefined
        : wordsOf(given)
    if (found === undefined && length > MAX_LENGTH) throw new CompileFailure(FAILURES.privateFile(given.slice(0, 80)))
    for (const name of found ?? []) names.add(name)
  }
  return Array.from(names, (name) => Buffer.from(name, "latin1").toString())
}

const wordsOf = (text: string) =>
  Array.from(text.matchAll(/"([^"]*)"?|'([^']*)'?|([^\s"'={}]+)/g), ([, ...words]) => words.join(""))

/** A PDF string stands in parentheses, and can contain others, or consists of hexadecimal digits. */
function firstString(text: string) {
  const string = text.replace(/^(?:[^%(<]|%[^\r\n]*)+/, "")
  if (string.startsWith("<")) return [Buffer.from(string.replace(/>[^]*|[<\s]/g, ""), "hex").toString("latin1")]
  let depth = 0
  for (const { index, 0: sign } of string.matchAll(/\\[^]|[()]/g)) {
    if (sign === "(") depth++
    if (sign !== ")" || --depth > 0) continue
    const unescape = (_: string, octal?: string, sign = "") =>
      octal ? String.fromCharCode(parseInt(octal, 8) & 255) : sign
    return [string.slice(1, index).replace(ESCAPED, unescape)]
  }
  return undefined
}

// The files that XeTeX's driver will put into the PDF. The document names them in specials, of XeTeX's output or of a
// virtual font that comes with the project.

/** The specials that embed a file. Each begins with its length, in one byte or in four. */
const EMBEDDING =
  /(?:\xef([^])|\xf2([^]{4}))(\s*(?:pdf:\s*(?:fstream|image|img|epdf)|psfile|ps:\s*plotfile|postscriptbox|html:))/gi
/** Longer than any path, also if each character is escaped. A hostile document can contain millions of false specials. */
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
    for (const name of command.includes("pdf:") ? [firstString(given)] : wordsOf(given)) names.add(name)
  }
  return Array.from(names, (name) => Buffer.from(name, "latin1").toString())
}

const wordsOf = (text: string) =>
  Array.from(text.matchAll(/"([^"]*)"?|'([^']*)'?|([^\s"'={}]+)/g), ([, ...words]) => words.join(""))

/** A PDF string stands in parentheses, and can contain others, or consists of hexadecimal digits. */
function firstString(text: string) {
  const start = text.search(/[(<]/)
  if (text[start] === "<") return Buffer.from(text.slice(start).replace(/>[^]*|[<\s]/g, ""), "hex").toString("latin1")
  let depth = 0
  for (const { index, 0: sign } of text.matchAll(/\\[^]|[()]/g)) {
    if (sign === "(") depth++
    if (sign !== ")" || --depth > 0) continue
    return text
      .slice(start + 1, index)
      .replace(ESCAPED, (_, octal?: string, sign = "") =>
        octal ? String.fromCharCode(parseInt(octal, 8) & 255) : sign
      )
  }
  return ""
}

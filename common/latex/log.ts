/**
 * TeX begins an error with "! ", or with the file and line. A few lines below, "l.12" shows the place in the source, up to
 * which it has read; the next line shows the rest.
 */
const TEX_ERRORS = /^(?:! |.+\.\w+:\d+: ).*(?:\n(?!l\.\d).*){0,12}(?:\nl\.\d.*\n.*)?/gm
/**
 * Biber names the file before its errors. BibTeX writes the place behind an error or in the next line, and then quotes
 * the source.
 */
const TOOL_ERRORS =
  /^(?:INFO - Found BibTeX data source .+\n)?(?:ERROR - |xdvipdfmx:fatal: ).+|^.+\n?---(?:line \d+ of|while reading) file .*(?:\n : .*)*/gm
/** How much of a log without an error may tell why the compile stopped. */
const END_LENGTH = 4000
/** Limits the lists: with a font for another script, every character is missing. */
const MAX_CHARACTERS = 20
const MAX_REFERENCES = 10

/**
 * Shortens a log to its errors. Most of it tells which packages were loaded and, after the first pass, that all citations
 * are undefined. Without an error, returns the end, where a compile tells why it stopped.
 */
export function excerptLatexLog(log: string, maxLength: number) {
  const errors = [TEX_ERRORS, TOOL_ERRORS].flatMap((pattern) => log.match(pattern) ?? []).join("\n\n")
  const excerpt = errors.slice(0, maxLength) || log.slice(-Math.min(maxLength, END_LENGTH))
  return excerpt.replace(/^\p{Surrogate}|\p{Surrogate}$/gu, "")
}

/**
 * Returns chapters that were skipped because their file is missing, and indexes and glossaries that were not made. TeX
 * reports them only in the log.
 */
export const missingChapters = (log: string) => [
  ...new Set([...log.matchAll(/^No file (.+\.(?:tex|ind|acr|[a-z]ls))\.\r?$/gm)].map(([, path = ""]) => path))
]

/**
 * Returns characters that the font lacks, which TeX also reports only in the log. It writes the code point as "U+5BFC",
 * or with its own fonts as a quotation mark and "5BFC". The font "nullfont" is used for invisible text.
 */
export function missingCharacters(log: string) {
  const warnings = /^Missing character: There is no ([\p{L}\p{N}\p{P}\p{S}]) \((?:U\+|")\w+\) in font (?!nullfont)/gmu
  const characters = [...new Set([...log.matchAll(warnings)].map(([, character]) => character))]
  return characters.slice(0, MAX_CHARACTERS).join(" ") + (characters.length > MAX_CHARACTERS ? " …" : "")
}

/** Returns the keys of `\cite` and `\ref` in whose place the PDF shows question marks. */
function undefinedReferences(log: string) {
  const references = log.matchAll(/Warning: (?:Reference|Citation) [`'](.+?)' .*undefined/g)
  return [...new Set(Array.from(references, ([, key = ""]) => key))]
}

export function listUndefinedReferences(log: string) {
  const keys = undefinedReferences(log)
  return keys.length > MAX_REFERENCES ? [...keys.slice(0, MAX_REFERENCES), "…"] : keys
}

/** Names what is missing in the PDF of a successful compile. TeX reports it only in the log. */
export function pdfFaultsIn(log: string) {
  const faults = {
    missing_chapters: missingChapters(log),
    missing_characters: missingCharacters(log),
    undefined_references: undefinedReferences(log)
  }
  return Object.fromEntries(Object.entries(faults).filter(([, found]) => found.length > 0))
}

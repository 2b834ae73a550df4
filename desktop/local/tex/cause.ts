// Moves an error to the line of its cause. TeX reports some errors only where it notices the consequence.

import { posix } from "node:path"
import type { LatexLogError } from "#common/latex/records.ts"

/** The project's TeX files and bibliographies by path, read on demand. */
type Texts = ReadonlyMap<string, () => string>

export function locateCause(error: LatexLogError, mainFile: string, texts: Texts): LatexLogError {
  const cause =
    findMissingPackage(error, texts) ??
    findMissingDatabase(error, texts) ??
    findNamedEntry(error, texts) ??
    findOpenBrace(error, mainFile, texts) ??
    findOpenArgument(error, texts) ??
    findOpenEnvironment(error, texts)
  return { ...error, ...cause }
}

/**
 * While looking for an optional argument, TeX reads on, and reports a missing package at the line that it has reached.
 */
function findMissingPackage({ file, line, message }: LatexLogError, texts: Texts) {
  const name = /^LaTeX Error: File `(.+)\.(?:sty|cls)' not found/.exec(message)?.[1]
  if (!name || !file || !line) return undefined
  const linesBefore = codeOf(texts, file).slice(0, line)
  const index = linesBefore.findLastIndex((code) => code.split(/[{},\s]/).includes(name))
  return index < 0 ? undefined : { line: index + 1 }
}

/** BibTeX and Biber don't know where the document asks for the missing file. */
function findMissingDatabase({ message }: LatexLogError, texts: Texts) {
  const name = /(?:open database file |Cannot find ')(.+)\.bib/.exec(message)?.[1]
  const isRequest = (code: string) => /\\(?:bibliography|addbibresource)\b/.test(code) && code.includes(name!)
  return name === undefined ? undefined : findLine(texts, isRequest)
}

/** For an entry that the style can't print, BibTeX reports the line of the style. */
function findNamedEntry({ file, message }: LatexLogError, texts: Texts) {
  const [, complaint, key] = /^(?:\S+\.bst:\d+: )?(.+ for entry (\S+))$/.exec(message) ?? []
  const entry = key !== undefined && !file?.endsWith(".bib") && findBibliographyEntry(key, texts)
  return entry ? { ...entry, message: complaint } : undefined
}

/** Returns the bibliography's entry that has become this part of a .bbl file. */
export function findEntry(generated: string, line: number, texts: Texts) {
  const textBefore = generated.split("\n").slice(0, line).join("\n")
  const entries = [...textBefore.matchAll(/\\(?:bibitem\s*(?:\[[^]*?\])?\s*|entry)\{([^{}]+)\}/g)]
  const key = entries.at(-1)?.[1]
  return key === undefined ? undefined : findBibliographyEntry(key, texts)
}

const findBibliographyEntry = (key: string, texts: Texts) =>
  findLine(texts, (code) => /^\s*@/.test(code) && code.includes(`{${key},`))

function findLine(texts: Texts, isWanted: (code: string) => boolean) {
  for (const file of texts.keys()) {
    const index = codeOf(texts, file).findIndex(isWanted)
    if (index >= 0) return { file, line: index + 1 }
  }
  return undefined
}

/** TeX notices a missing "}" at the end of the file, and reports it in the file that included this one. */
function findOpenBrace({ file, line, message }: LatexLogError, mainFile: string, texts: Texts) {
  if (!message.startsWith("File ended while scanning")) return undefined
  const includingCode = file && line ? (codeOf(texts, file)[line - 1] ?? "") : `\\input{${posix.basename(mainFile)}}`
  for (const [, name = ""] of includingCode.matchAll(/\\(?:input|include|subfile)\s*\{(.+?)\}/g)) {
    const path = posix.join(posix.dirname(mainFile), name)
    const includedPath = texts.has(path) ? path : `${path}.tex`
    const [line] = openBraces(codeOf(texts, includedPath))
    if (line) return { file: includedPath, line }
  }
  return undefined
}

/** TeX notices at the end of the paragraph that an argument or a formula has no end. */
function findOpenArgument({ file, line, message }: LatexLogError, texts: Texts) {
  const isArgument = /^Paragraph ended before .+ was complete/.test(message)
  if (!file || !line || !(isArgument || message === "Missing $ inserted.")) return undefined
  const lines = codeOf(texts, file)
  const isBlank = (code = "") => code.trim() === ""
  if (!isBlank(lines[line - 1])) return undefined
  const start = lines.slice(0, line - 1).findLastIndex(isBlank) + 1
  const paragraph = lines.slice(start, line - 1)
  const openLine = (isArgument ? openBraces(paragraph) : openDollars(paragraph)).at(-1)
  return openLine && { line: start + openLine }
}

function openDollars(lines: string[]) {
  const dollars = lines.flatMap((code, index) =>
    Array.from(code.matchAll(/\\.|\$/g)).flatMap(([token]) => (token === "$" ? [index + 1] : []))
  )
  return dollars.length % 2 === 1 ? dollars : []
}

/** Returns the lines of the braces that aren't closed. */
function openBraces(lines: string[]) {
  const openLines: number[] = []
  for (const [index, code] of lines.entries())
    for (const [token] of code.matchAll(/\\.|[{}]/g))
      if (token === "{") openLines.push(index + 1)
      else if (token === "}") openLines.pop()
  return openLines
}

/** For an environment without its end, TeX reports the line of its beginning, but not the file. */
function findOpenEnvironment({ message }: LatexLogError, texts: Texts) {
  const [, begin, number] = /(\\begin\{.+?\}) on input line (\d+) ended by \\end\{document\}/.exec(message) ?? []
  if (!begin) return undefined
  const line = Number(number)
  const file = [...texts.keys()].find((path) => codeOf(texts, path)[line - 1]?.includes(begin))
  return file && { file, line }
}

const codeOf = (texts: Texts, path: string) =>
  (texts.get(path)?.() ?? "").split("\n").map((text) => text.replace(/(?<!\\)%.*/, ""))

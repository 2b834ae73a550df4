// Guesses the main file and the engine of an imported project. The user can change both.

import { type LatexEngine, OFFERED_ENGINES } from "#common/latex/engine.ts"
import { documentStem, isDocument } from "#common/latex/path.ts"
import { commands } from "#desktop/cloud/import/latex/source/commands.ts"
import { inputPaths, references, type SourceText, uncomment } from "#desktop/cloud/import/latex/source/references.ts"

interface Source extends SourceText {
  /** The text without comments. */
  code: string
  /** The paths that its commands for inputs can mean. */
  inputs: ReadonlySet<string>
}

const DOCUMENT_CLASS = /\\documentclass\s*(?:\[[^\]]{0,2000}\])?\s*\{([^}]{0,200})\}/
/** The classes of figures and chapters that can also be compiled alone. */
const PART_CLASSES = ["standalone", "subfiles"]
/** Templates come with instructions, which are often longer than the example. */
const MANUAL = /(doc|guide|manual|readme|说明|手册)$/i
/** A comment from which many editors take the engine, such as `% !TEX program = xelatex`. */
const NAMED_PROGRAM = /^% ?! ?TeX +(?:TS-)?program *= *(\w+latex)/im
const DEFINITION = /\\(?:[egx]?def|let|newif|(?:new|renew|provide)command\*?)\s*\{?\\([a-zA-Z@]+)/g
const CHINESE = packagePattern("ctex(?:art|book|rep|beamer)?|xeCJK")
const ONLY_XETEX = packagePattern("fontspec|unicode-math|polyglossia|mathspec|xltxtra|xunicode")
const ONLY_PDFTEX = packagePattern("CJK(?:utf8)?")
/** pdfTeX leaves out what these packages draw, without a word. */
const POSTSCRIPT = packagePattern("pstricks(?:-add)?|pst-[a-z0-9-]+")
/** The names of files, labels and references. They can be in Chinese in any document. */
const NAMES =
  /\\(?:include\w*|input|subfile|bibliography|addbibresource|graphicspath|label|\w*ref|\w*cite\w*)\*?\s*(?:\[[^\]]{0,500}\]\s*){0,2}\{[^}]{0,500}\}/g
/** An input whose name is known only to TeX. */
const COMPUTED_INPUT = /\\(?:input|include|subfile)\s*\{[^}]{0,500}[\\#]/
/** The version of a thesis for a plagiarism check has none. */
const COVER = /\\maketitle\b|titlepage|cover|封面/i

/** The engine that a document names in a comment. It may be unsupported. */
export const programNamedIn = (text: string) => NAMED_PROGRAM.exec(text)?.[1]?.toLowerCase()

/** Whether `guessEntryPoint` reads a file. */
export const isSource = (path: string) => isDocument(path) || /\.(cls|sty)$/i.test(path)

/** Returns undefined if there is no .tex file. */
export function guessEntryPoint(texts: readonly SourceText[]) {
  const sources = texts.map(({ path, text }): Source => {
    const code = uncomment(text)
    return { path, text, code, inputs: inputsOf(path, code) }
  })
  const documents = sources.filter(({ path }) => isDocument(path))
  const ranks = new Map(documents.map((source) => [source, rank(source, sources)]))
  const rankOf = (source: Source) => ranks.get(source) ?? 0
  const hasCover = ({ code }: Source) => Number(COVER.test(code))
  // "talk.tex" before "talk-handout.tex".
  const byName = (left: Source, right: Source) => (documentStem(left.path) < documentStem(right.path) ? -1 : 1)
  const ranked = documents.toSorted(
    (left, right) => rankOf(right) - rankOf(left) || hasCover(right) - hasCover(left) || byName(left, right)
  )
  const leaders = ranked.filter((source, _, [best = source]) => rankOf(source) === rankOf(best))
  const [first] = withoutSummaries(leaders, sources)
  const main = first && outermost([first], ranked)
  return main && { mainFile: main.path, engine: engineOf(main, sources) }
}

/** Returns the documents except those that are much shorter than the longest one. */
function withoutSummaries(leaders: readonly Source[], sources: readonly Source[]) {
  const lengths = new Map(leaders.map((source) => [source, codeOf(withInputs(source, sources)).length]))
  const longest = Math.max(...lengths.values())
  return leaders.filter((source) => (lengths.get(source) ?? 0) * 2 >= longest)
}

/** A file that another one inputs is a part of it, even with the name and the commands of a main file. */
function outermost(chain: readonly [Source, ...Source[]], ranked: readonly Source[]): Source {
  const [part] = chain
  const outer = ranked.find(
    (source) => !chain.includes(source) && source.inputs.has(part.path) && !isVariant(source, part, ranked)
  )
  return outer ? outermost([outer, ...chain], ranked) : part
}

/**
 * Whether a file only sets options of a complete document, for example for a handout. A document that needs what the
 * file defines is complete only together with it.
 */
function isVariant(file: Source, document: Source, sources: readonly Source[]) {
  const parts = withInputs(document, sources)
  const code = codeOf(parts)
  const ownCode = codeOf(withInputs(file, sources, new Set(parts)))
  if (DOCUMENT_CLASS.test(ownCode) || !DOCUMENT_CLASS.test(code) || !code.includes("\\begin{document}")) return false
  return ![...ownCode.matchAll(DEFINITION)].some(([, name = ""]) => needsCommand(code, name))
}

/** Whether a text uses a command that it neither defines nor tests for. */
function needsCommand(code: string, name: string) {
  const before = String.raw`\\[a-zA-Z@]*(?:def|command|let|ifx|newif|csname)[a-zA-Z]*\*?\s*\{?\\?`
  const has = (pattern: string) => new RegExp(`${pattern}${name}(?![a-zA-Z@])`).test(code)
  return has("\\\\") && !has(before)
}

const codeOf = (sources: readonly Source[]) => sources.map(({ code }) => code).join("\n")

/** Returns a file and those that it inputs, directly or through others, except the `known` ones. */
function withInputs(source: Source, sources: readonly Source[], known = new Set<Source>()): Source[] {
  known.add(source)
  const parts = sources.filter(({ path }) => source.inputs.has(path))
  return [source, ...parts.flatMap((part) => (known.has(part) ? [] : withInputs(part, sources, known)))]
}

function inputsOf(path: string, code: string, kinds = ["tex"]) {
  const inputs = references({ path, text: code }).flatMap(({ command, target }) => {
    const kind = commands[command]?.kind
    return kind && kinds.includes(kind) ? inputPaths(path, target, kind) : []
  })
  return new Set(inputs)
}

/** Rates how likely a file is the main file. Each sign counts more than all following ones together. */
function rank(source: Source, sources: readonly Source[]) {
  const { path, code } = source
  // A thesis can have its preamble, with the class, in another file.
  const preamble = code.includes("\\begin{document}") ? codeOf(withInputs(source, sources)) : code
  const documentClass = DOCUMENT_CLASS.exec(preamble)?.[1]
  const signs = [
    documentClass !== undefined,
    !PART_CLASSES.includes(documentClass ?? ""),
    !path.includes("/"),
    /(^|\/)main$/i.test(documentStem(path)),
    code.includes("\\begin{document}"),
    // Prefers a thesis with chapters in other files to an article beside it.
    /\\(input|include)\b/.test(code),
    /\\(bibliography|addbibresource)\b|\{thebibliography\}/.test(code),
    !MANUAL.test(documentStem(path))
  ]
  return signs.reduce((sum, isTrue) => sum * 2 + Number(isTrue), 0)
}

function engineOf(main: Source, sources: readonly Source[]): LatexEngine {
  const program = programNamedIn(main.text)
  const namedEngine = OFFERED_ENGINES.find((engine) => engine === program)
  if (namedEngine) return namedEngine
  const found = filesReadBy(main, sources)
  const read = found.some(({ code }) => COMPUTED_INPUT.test(code)) ? sources : found
  const documents = read.filter(({ path }) => isDocument(path))
  const mentions = (among: readonly Source[], pattern: RegExp) => among.some(({ code }) => pattern.test(code))
  // The classes of journals load fontspec only under XeTeX, so it counts only in .tex files.
  if (mentions(read, CHINESE) || mentions(documents, ONLY_XETEX) || mentions(documents, POSTSCRIPT)) return "xelatex"
  const isInChinese = documents.some(({ code }) => /\p{Script=Han}/u.test(code.replace(NAMES, "")))
  return isInChinese && !mentions(read, ONLY_PDFTEX) ? "xelatex" : "pdflatex"
}

/** Returns a file with all that it inputs, and the project's own classes and packages. */
function filesReadBy(main: Source, sources: readonly Source[]) {
  const read = [main]
  // The loop appends to the list while it iterates.
  for (const { path, code } of read) {
    const inputs = inputsOf(path, code, ["tex", "cls", "sty"])
    read.push(...sources.filter((source) => inputs.has(source.path) && !read.includes(source)))
  }
  return read
}

/** Matches one of the packages, alone or in a list. */
function packagePattern(packages: string) {
  return new RegExp(String.raw`[{,]\s*(?:${packages})\s*[,}]`)
}

// Guesses the main file and the engine of an imported project. The user can change both.

import { posix } from "node:path"
import { type LatexEngine, OFFERED_ENGINES } from "#common/latex/engine.ts"
import { documentStem, isDocument } from "#common/latex/path.ts"
import { commands } from "#desktop/cloud/import/latex/source/commands.ts"
import { references, type SourceText, uncomment } from "#desktop/cloud/import/latex/source/references.ts"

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
  // "talk.tex" before "talk-handout.tex".
  const ranked = documents.toSorted(
    (left, right) => rank(right) - rank(left) || (documentStem(left.path) < documentStem(right.path) ? -1 : 1)
  )
  const first = withoutSummaries(ranked, sources)[0]
  const main = first && outermost([first], ranked)
  return main && { mainFile: main.path, engine: engineOf(main, documents, sources) }
}

/** Returns the documents with the highest rank, except those that are much shorter than the longest one. */
function withoutSummaries(ranked: readonly Source[], sources: readonly Source[]) {
  const leaders = ranked.filter((source, _, [first = source]) => rank(source) === rank(first))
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

const inputsOf = (path: string, code: string) =>
  new Set(
    references({ path, text: code })
      .filter(({ command }) => commands[command]?.kind === "tex")
      .flatMap(({ target }) => [posix.dirname(path), ""].map((folder) => posix.join(folder, target)))
      .flatMap((input) => [input, `${input}.tex`])
  )

/** Rates how likely a file is the main file. Each sign counts more than all following ones together. */
function rank({ path, code }: Source) {
  const documentClass = DOCUMENT_CLASS.exec(code)?.[1]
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

function engineOf(main: Source, documents: readonly Source[], sources: readonly Source[]): LatexEngine {
  const program = programNamedIn(main.text)
  const namedEngine = OFFERED_ENGINES.find((engine) => engine === program)
  if (namedEngine) return namedEngine
  const mentions = (among: readonly Source[], pattern: RegExp) => among.some(({ code }) => pattern.test(code))
  // The classes of journals load fontspec only under XeTeX, so it counts only in .tex files.
  if (mentions(sources, CHINESE) || mentions(documents, ONLY_XETEX)) return "xelatex"
  return mentions(documents, /\p{Script=Han}/u) && !mentions(sources, ONLY_PDFTEX) ? "xelatex" : "pdflatex"
}

/** Matches one of the packages, alone or in a list. */
function packagePattern(packages: string) {
  return new RegExp(String.raw`[{,]\s*(?:${packages})\s*[,}]`)
}

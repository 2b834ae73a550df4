// Finds the likely causes of a failed compile, and the source lines that the editor can show.

import type { LatexFile } from "#common/latex/records.ts"
import { isLineNumber, type LatexCompileError } from "#renderer/latex/compile/job.ts"

const MAX_EVIDENCE = 5
const MAX_SUMMARY_LENGTH = 400
/** The width at which TeX wraps the lines of its log by default. */
const LOG_WIDTH = 79

/** Findings are listed in this order. Unknown commands follow. */
const RULES = [
  // The last two patterns are how ctex fails under pdfLaTeX.
  [
    "engine",
    /requires XeTeX|Require-XeTeX|requires either XeTeX or LuaTeX|CJKutf8\.sty' not found|CTeX fontset \S+ is unavailable/gi
  ],
  // Many packages say in the log of every compile that they found no shell, so only their errors count.
  [
    "program",
    /invoke LaTeX with the -+shell-escape flag|use '-+shell-escape' option|enable the shell-escape feature|Shell escape not enabled|didn't enable `shell escape'|system call '[^'\n]+' did NOT result|`pygmentize' installed|File `_minted[^'\n]*' not found|Cannot find Pygments style|Missing Pygments output/gi
  ],
  ["package", /File [`'][^'\n]+\.(?:sty|cls|def|clo)' not found|definition file \S+\.ldf was not found/gi],
  ["font", /The font "[^"\n]+" cannot be found/gi],
  // Only the name of a picture can lack its extension.
  [
    "image",
    /File [`'](?:[^'\n]+\.(?:png|jpe?g|pdf|eps|gif|bmp)|(?:[^'\n]+\/)?[^'\n./]+)' not found|Unable to load picture or PDF file(?: '[^'\n]+')?|Cannot determine size of graphic|could not locate(?:.*graphic| the file with any of these extensions)/gi
  ],
  [
    "file",
    /File [`'](?!_minted|[^'\n]+\.(?:sty|cls|def|clo|png|jpe?g|pdf|eps|gif|bmp)')[^'\n]*\.[^'\n/]+' not found|I can't find file [`'][^'\n]+'/gi
  ],
  // An empty line inside a formula ends the paragraph.
  [
    "math",
    /Missing \$ inserted|forgotten \$|Paragraph ended before \\(?:align|equation|flalign|gather|multline|split|xalign)\w*\*? was complete/gi
  ],
  [
    "environment",
    /\\begin\{[^}\n]+\}(?: on input line \d+)? ended by \\end\{[^}\n]+\}|Missing \\end|\\end occurred inside|Runaway argument/gi
  ],
  ["undefinedEnvironment", /Environment [\w*]+ undefined/gi],
  ["duplicate", /Command \\[a-z@]+ already defined/gi],
  ["preamble", /Can be used only in preamble/gi],
  [
    "unicode",
    /Package inputenc Error|Unicode character \S+ \(U\+\w+\)(?:\s*not set up for use with LaTeX)?|LaTeX Error: Invalid UTF-8/gi
  ],
  ["alignment", /Misplaced alignment tab character|Extra alignment tab has been changed to/gi],
  [
    "brace",
    /File ended while scanning use of|Paragraph ended before \\(?!align|equation|flalign|gather|multline|split|xalign).*was complete|Missing \} inserted/gi
  ],
  ["item", /Something's wrong--perhaps a missing \\item/gi],
  ["bibliography", /I couldn't open.*\.bib|Cannot find '[^'\n]+\.bib'/gi],
  [
    "reference",
    /Citation [`'][^'\n]+' (?:on page \S+ )?undefined|There were undefined (?:citations|references)|Please \(re\)run Biber|run Biber|I found no \\bibdata/gi
  ],
  ["timeout", /超时|\btimed? ?out\b|\btime limit/gi]
] as const

const TEX_ERROR = /^(?:! |\S.*\.\w+:\d+: )/m

/** False if the service has stopped the compile for a reason of its own, which its message tells. */
export const hasTeXError = (log: string) => TEX_ERROR.test(log)

type DiagnosisKey = (typeof RULES)[number][0] | "auxiliary" | "command"

export interface LatexCompileFinding {
  key: DiagnosisKey
  /** An excerpt of the log. */
  evidence: string
}

export function diagnoseLatexCompile(log: string, message = ""): LatexCompileFinding[] {
  const text = `${message}\n${joinBrokenLines(log)}`
  const findings = RULES.flatMap(([key, pattern]) => {
    const matches = text.match(pattern)?.map((match) => match.replaceAll(/\s+/g, " "))
    return matches ? [{ key, evidence: firstDistinct(matches).join("\n") }] : []
  })
  // An error ends the first compile before its references are resolved, and a missing bibliography leaves all citations
  // undefined.
  const hasOtherCause = TEX_ERROR.test(log) || findings.some(({ key }) => key === "bibliography")
  const isConsequence = ({ key }: LatexCompileFinding) => key === "reference" && hasOtherCause
  return [...findings.filter((finding) => !isConsequence(finding)), ...diagnoseCommands(text)]
}

/** The name in an error: of a file, a font, a command or an environment. */
const NAME =
  /(?<=[`'"])[^`'"\n]+(?=['"])|\S+\.(?:bib|ldf)\b|(?<=^(?:Command|Environment|Unicode character) )\S+|^\\begin\{.+?\}|^\\[\p{L}@]+/u

/** Returns the likely cause of a single error, and the name that the error is about. */
export function explainLatexError(message: string) {
  const [finding] = diagnoseLatexCompile("", message)
  return finding && { key: finding.key, name: NAME.exec(finding.evidence)?.[0] }
}

/** Returns the first error, because later ones in a log are mostly its consequences. */
export function latexCompileSummary(log: string, message: string, errors: readonly LatexCompileError[]) {
  const summary = message.trim() || errors[0]?.message.trim() || /^! (.+)/m.exec(joinBrokenLines(log))?.[1]
  return summary && summary.length > MAX_SUMMARY_LENGTH
    ? `${summary.slice(0, MAX_SUMMARY_LENGTH).toWellFormed()}…`
    : summary
}

/** TeX wraps lines at a fixed width, in bytes or characters. Packages indent further lines with their own name. */
function joinBrokenLines(log: string) {
  const encoder = new TextEncoder()
  const isFull = (line: string) =>
    line.length === LOG_WIDTH || (line.length < LOG_WIDTH && encoder.encode(line).length === LOG_WIDTH)
  const lines = log.split(/\r?\n/)
  const startsEntry = (line = "") => /^(! |l\.\d+ | {8})/.test(line)
  return lines
    .map((line, at) => (isFull(line) && !startsEntry(lines[at + 1]) ? line : `${line}\n`))
    .join("")
    .replaceAll(/\n\(\w+\) {2,}(?=\S)/g, " ")
}

function diagnoseCommands(text: string): LatexCompileFinding[] {
  // The message of the local services names the command. A report in the log ends with the source line up to where TeX
  // stopped, here just after the unknown command.
  const reports = [...text.matchAll(/Undefined control sequence(?: (\\\S+)|.*\n((?:.*\n){0,20}?l\.\d+ .*)?)/gi)]
  if (reports.length === 0) return []
  const commands = reports.flatMap(([, named, context = ""]) => named ?? unknownCommandIn(context) ?? [])
  const ownCommands = commands.filter((command) => command !== "\\undefined" && !AUXILIARY_COMMAND.test(command))

  const command = {
    key: "command",
    evidence: firstDistinct(ownCommands).join(", ") || "Undefined control sequence"
  } as const
  if (!AUXILIARY_COMMAND.test(text)) return [command]
  return [{ key: "auxiliary", evidence: "\\abx@ / \\blx@" }, ...(ownCommands.length > 0 ? [command] : [])]
}

/** Commands that biblatex writes to the auxiliary files. */
const AUXILIARY_COMMAND = /\\(abx|blx)@/

/** Inside a macro or an argument, the innermost line names the command. It comes first in the report. */
function unknownCommandIn(context: string) {
  const lines = context.split("\n")
  const innermost = lines.find((line) => /^(l\.\d+ |<[a-z ]+> |\\.*->)/.test(line))
  // XeTeX includes Chinese text that follows a command without a space in the command's name.
  return innermost && /(\\[\p{L}@]+)\s*$/u.exec(innermost)?.[1]
}

const firstDistinct = (texts: string[]) => [...new Set(texts)].slice(0, MAX_EVIDENCE)

const SOURCE_FILE = /\.(tex|bib|sty|cls|ltx)$/i

export type ProjectFiles = readonly Pick<LatexFile, "path" | "directory">[]

/** Returns the errors that the editor can show: the first one of each line, in the project's own sources only. */
export function latexCompileLocations(errors: readonly LatexCompileError[], files: ProjectFiles) {
  const sources = new Set(
    files.filter((file) => !file.directory && SOURCE_FILE.test(file.path)).map(({ path }) => path)
  )
  const locations = new Map<string, LatexCompileError>()
  for (const { file: reportedFile, line, message } of errors) {
    const file = reportedFile.replaceAll("\\", "/").replace(/^(\.\/)+/, "")
    const key = `${file}:${line}`
    if (isLineNumber(line) && sources.has(file) && !locations.has(key)) locations.set(key, { file, line, message })
  }
  return [...locations.values()]
}

// Finds the files that a LaTeX text names. `uncomment` comes first: all others take its result.

import { posix } from "node:path"
import { commands } from "#desktop/cloud/import/latex/source/commands.ts"

export interface SourceText {
  path: string
  text: string
}

export interface Reference {
  /** Without its backslash. */
  command: string
  /** As it is written. */
  target: string
  /** The directory against which it is resolved; empty for the project's root. */
  base: string
  /** Where the file that an import command reads looks for its own inputs. */
  directory?: string
  /** The target was written with a macro, which may stand for something else by then. */
  isGuess?: boolean
}

// Every repetition is bounded, so that a text of unclosed brackets takes no quadratic time.
const OPTIONS = String.raw`\*?\s{0,200}(?:<[^<>]{0,50}>)?(?:\[(?:[^[\]]|\[[^[\]]{0,200}\]){0,2000}\]\s{0,200}){0,2}`
const ARGUMENT = String.raw`\{((?:[^{}]|\{[^{}]{0,500}\}){0,2000})\}`
const SINGLE = new RegExp(String.raw`\\(${Object.keys(commands).join("|")})${OPTIONS}${ARGUMENT}`, "g")
const IMPORT = /\\((?:sub)?(?:import|inputfrom|includefrom))\*?\s*\{([^{}]{0,500})\}\s*\{([^{}]{0,500})\}/g
const BARE = /\\(input)[ \t]+([^\s{}\\]{1,500})(?=[\s}]|\\relax|$)/g
const BIBLATEX = /\\(?:usepackage|RequirePackage)\s*\[([^[\]]{0,2000})\]\s*\{biblatex\}/g
const PLAIN_ARGUMENT = /\{\s*([\p{L}\p{N}][^{}\\#$&,;=\n]{0,200})\}/gu
const OPTIONAL = new RegExp(String.raw`\\(?:IfFileExists|begin\{filecontents\*?\})${OPTIONS}${ARGUMENT}`, "g")

/** Without another one inside. */
const CONDITIONAL = /\\if[a-zA-Z@]+(?:(?!\\if|\\fi\b)[^]){0,20000}?\\fi\b/g

/**
 * Comments, and code that is only shown, also in environments of the author's own such as "pycode". In one pass, since
 * each of them can hold the beginning of another.
 */
const NOT_CODE = new RegExp(
  [
    String.raw`\\begin\{(?<name>[a-zA-Z]*(?:[vV]erbatim|[cC]ode)\*?|lstlisting|minted|comment)\}[^]*?(?:\\end\{\k<name>\}|$)`,
    String.raw`\\(?:verb\*?|lstinline)(?<mark>[^\sa-zA-Z[{]).{0,500}?\k<mark>`,
    String.raw`\\[\\%]`,
    "%.*"
  ].join("|"),
  "g"
)
/** Authors switch passages off like this. One with a conditional or an \else inside is left as it is. */
const SWITCHED_OFF = /^[ \t]*\\iffalse\b(?:(?!\\if|\\else\b)[^])*?\\fi\b/gm
/**
 * Where a text can end, unless that stands in a macro or under a condition, and what begins a file that the document
 * writes, with an end of its own.
 */
const ENDS = /(?:\\end\{document\}|^[ \t]*\\endinput\b)(?!\s*(?:\}|\\(?:else|fi)\b))|\\begin\{(filecontents\*?)\}/gm
const INPUT_PATH = /\\input@path\}?\s*\{((?:\s*\{[^{}]{0,500}\}){1,50})/g
const MACRO_PICTURE = new RegExp(String.raw`\\includegraphics${OPTIONS}\{([^{}\\#]{0,500})#\d([^{}\\#]{0,500})\}`, "g")
/** Options may stand on either side of the font's name. */
const FONT = new RegExp(
  String.raw`\\(?:set\w{0,20}font|(?:new|renew|provide)(?:CJK)?font(?:family|face))\s{0,20}(?:\{?\\\w{1,50}\}?\s{0,20}|\{\w{1,50}\}\s{0,20}(?=[[{]))?` +
    String.raw`(\[[^[\]]{0,2000}\])?\s{0,20}\{([^{}\\#]{1,200})\}\s{0,20}(\[[^[\]]{0,2000}\])?`,
  "g"
)
const DEFINITION =
  /\\(?:(?:new|renew|provide)command\*?\s{0,20}\{?|def\s{0,20})\\([a-zA-Z]+)\s{0,20}\}?\s{0,20}\{([^{}\\#]{1,200})\}/g

/** The texts that each macro has stood for: authors give every chapter's folder the same name. */
type Macros = ReadonlyMap<string, ReadonlySet<string>>

export function references({ path, text }: SourceText, macros: Macros = new Map()): Reference[] {
  const rows = [
    ...[...text.matchAll(SINGLE)].flatMap(([, command = "", argument = ""]) =>
      targetsOf(command, argument).map((target) => ({ command, target: unquoted(target), base: "" }))
    ),
    ...[...text.matchAll(IMPORT)].map(([, command = "", folder = "", file = ""]) => {
      const base = command.startsWith("sub") ? posix.dirname(path).replace(/^\.$/, "") : ""
      const directory = folder.trim() || "."
      return { command, target: posix.join(directory, file.trim()), base, directory: posix.join(base, directory) }
    }),
    ...[...text.matchAll(BARE)].map(([, command = "", target = ""]) => ({ command, target, base: "" })),
    ...[...text.matchAll(BIBLATEX)].flatMap(([, options = ""]) => biblatexStyles(options)),
    ...[...text.matchAll(FONT)].flatMap(([, before = "", name = "", after = ""]) => fontFiles(name, before + after))
  ]
  return rows.flatMap((row) =>
    meanings(row.target, macros)
      // What a parameter will stand for is not known here.
      .filter((target) => target && !/[\\#]/.test(target))
      .map((target) => ({ ...row, target, isGuess: target !== row.target }))
  )
}

function meanings(target: string, macros: Macros): string[] {
  const [macro = "", name = ""] = /\\([a-zA-Z]+)\s*/.exec(target) ?? []
  const texts = macros.get(name)
  return texts
    ? [...texts].flatMap((text) =>
        meanings(
          target.replace(macro, () => text),
          macros
        )
      )
    : [target]
}

/** The macros that stand for a mere text, such as a folder's name. */
export const textMacros = (text: string) =>
  [...text.matchAll(DEFINITION)].map(([, name = "", value = ""]) => [name, value] as const)

/** The files that the text tests for, writes itself, or reads under a condition: it may well compile without them. */
export function optionalFiles({ path, text }: SourceText) {
  const passages = [...text.matchAll(CONDITIONAL)].map(([passage]) => passage).join("\n")
  return [
    ...[...text.matchAll(OPTIONAL)].map(([, name = ""]) => name.trim()),
    ...references({ path, text: passages }).map(({ target }) => target)
  ]
}

/** Documents wrap \includegraphics in macros of their own, so any argument may name a picture. */
export const possiblePictures = (text: string) =>
  new Set([...text.matchAll(PLAIN_ARGUMENT)].map(([, name = ""]) => name.trim()))

/** Where the text has TeX look for its inputs, too. */
export const inputFolders = (text: string) =>
  [...text.matchAll(INPUT_PATH)].flatMap(([, folders = ""]) => foldersIn(folders))

/** What its own macros make of the names that they are given: "图/*" for `\includegraphics{图/#1}`. */
export const macroPictures = (text: string) =>
  [...text.matchAll(MACRO_PICTURE)].map(([, before = "", after = ""]) => `${before}*${after}`)

/** Also without what is only shown as code, switched off, or kept behind the end. */
export const uncomment = (text: string) => untilEnd(text.replace(NOT_CODE, " ").replace(SWITCHED_OFF, ""))

function untilEnd(code: string) {
  let next = 0
  for (const { 0: mark, 1: written, index } of code.matchAll(ENDS)) {
    if (index < next) continue
    if (written) next = code.indexOf(`\\end{${written}}`, index)
    // An \endinput may hold only under a condition.
    else if (mark === "\\end{document}" || !/\\fi\b/.test(code.slice(index))) return code.slice(0, index)
    if (next < 0) break
  }
  return code
}

function targetsOf(command: string, argument: string) {
  if (command === "graphicspath") return foldersIn(argument)
  return commands[command]?.multiple ? argument.split(",") : [argument]
}

const foldersIn = (list: string) => [...list.matchAll(/\{([^{}]*)\}/g)].map(([, folder = ""]) => folder.trim())

/** Quotes protect blanks in a name, and braces its dots. */
const unquoted = (target: string) => target.replace(/["{}]/g, "").trim()

/** Of the font and its faces. What lies elsewhere on her computer belongs to the system. */
function fontFiles(name: string, options: string) {
  const valuesOf = (option: string) =>
    [...options.matchAll(new RegExp(String.raw`\b${option}\s*=\s*\{?([^,{}[\]]+)`, "g"))].map(([, value = ""]) =>
      value.trim()
    )
  const [[folder = ""], [extension = ""]] = [valuesOf("Path"), valuesOf("Extension")]
  return [name, ...valuesOf(String.raw`\w{1,50}Font`).map((face) => face.replace("*", name))]
    .map((face) => posix.join(folder, face + extension))
    .filter((target) => !/^([/~.]|[a-z]:)/i.test(target))
    .map((target) => ({ command: "setmainfont", target, base: "" }))
}

const biblatexStyles = (options: string) =>
  [...options.matchAll(/style\s*=\s*([\w.-]+)/g)].flatMap(([, target = ""]) =>
    ["RequireBibliographyStyle", "RequireCitationStyle"].map((command) => ({ command, target, base: "" }))
  )

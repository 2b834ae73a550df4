// Finds the file references in a LaTeX text. All other functions expect the result of `uncomment`.

import { posix } from "node:path"
import { commands } from "#desktop/cloud/import/latex/source/commands.ts"

export interface SourceText {
  path: string
  text: string
}

export interface Reference {
  /** The command's name without its backslash. */
  command: string
  /** The path as it is written in the text. */
  target: string
  /** The folder against which the target is resolved. Empty for the project's root. */
  base: string
  /** For import commands: the folder in which the imported file's own inputs are searched. */
  directory?: string
  /** Whether the target was written with a macro, whose value may be another one at this place. */
  isGuess?: boolean
}

// Every repetition is bounded, so that unclosed brackets can't cause quadratic time.
const OPTIONS = String.raw`\*?\s{0,200}(?:<[^<>]{0,50}>)?(?:\[(?:[^[\]]|\[[^[\]]{0,200}\]){0,2000}\]\s{0,200}){0,2}`
const ARGUMENT = String.raw`\{((?:[^{}]|\{[^{}]{0,500}\}){0,2000})\}`
const FILE_COMMAND = new RegExp(String.raw`\\(${Object.keys(commands).join("|")})${OPTIONS}${ARGUMENT}`, "g")
const IMPORT = /\\((?:sub)?(?:import|inputfrom|includefrom))\*?\s*\{([^{}]{0,500})\}\s*\{([^{}]{0,500})\}/g
const UNBRACED_INPUT = /\\(input)[ \t]+([^\s{}\\]{1,500})(?=[\s}]|\\relax|$)/g
const BIBLATEX = /\\(?:usepackage|RequirePackage)\s*\[([^[\]]{0,2000})\]\s*\{biblatex\}/g
const PLAIN_ARGUMENT = /\{\s*([\p{L}\p{N}][^{}\\#$&,;=\n]{0,200})\}/gu
/** A name, alone or in a list. */
const NAME_ARGUMENT = /[{,]\s{0,20}([\p{L}\p{N}][\p{L}\p{N}_.-]{0,100})\s{0,20}(?=[},])/gu
const OPTIONAL_FILE = new RegExp(String.raw`\\(?:IfFileExists|begin\{filecontents\*?\})${OPTIONS}${ARGUMENT}`, "g")

/** A conditional that contains no other one. */
const CONDITIONAL = /\\if[a-zA-Z@]+(?:(?!\\if|\\fi\b)[^]){0,20000}?\\fi\b/g

/**
 * Comments and code listings, including environments that the author has defined, such as "pycode". One expression
 * matches them all, because each can contain the beginning of another.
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
/** Authors disable passages with \iffalse. Those with a conditional or an \else inside are kept. */
const DISABLED_PASSAGE = /^[ \t]*\\iffalse\b(?:(?!\\if|\\else\b)[^])*?\\fi\b/gm
/**
 * Matches the commands that end a text, unless they are in a macro or a condition. It also matches the beginning of a
 * file that the document writes, since that file can contain these commands.
 */
const END_COMMAND =
  /(?:\\end\{document\}|^[ \t]*\\endinput\b)(?!\s*(?:\}|\\(?:else|fi)\b))|\\begin\{(filecontents\*?)\}/gm
const INPUT_PATH = /\\input@path\}?\s*\{((?:\s*\{[^{}]{0,500}\}){1,50})/g
const ARGUMENT_ROW = /(?:\{[^{}\\#]{0,200}\}\s{0,20}){2,9}/g
export const PARAMETER = /#(\d)/g
const MACRO_PICTURE = new RegExp(String.raw`\\includegraphics${OPTIONS}\{([^{}#]{0,500}#\d[^{}]{0,500})\}`, "g")
/** Matches the commands that choose a font. Options may stand before or after the font's name. */
const FONT = new RegExp(
  String.raw`\\(?:set\w{0,20}font|(?:new|renew|provide)(?:CJK)?font(?:family|face))\s{0,20}(?:\{?\\\w{1,50}\}?\s{0,20}|\{\w{1,50}\}\s{0,20}(?=[[{]))?` +
    String.raw`(\[[^[\]]{0,2000}\])?\s{0,20}\{([^{}\\#]{1,200})\}\s{0,20}(\[[^[\]]{0,2000}\])?`,
  "g"
)
const DEFINITION =
  /\\(?:(?:new|renew|provide)command\*?\s{0,20}\{?|def\s{0,20})\\([a-zA-Z]+)\s{0,20}\}?\s{0,20}\{([^{}\\#]{1,200})\}/g

/** All values that each macro has had: authors often redefine the same name for every chapter's folder. */
type Macros = ReadonlyMap<string, ReadonlySet<string>>

export function references({ path, text }: SourceText, macros: Macros = new Map()): Reference[] {
  const rows = [
    ...[...text.matchAll(FILE_COMMAND)].flatMap(([, command = "", argument = ""]) =>
      targetsOf(command, argument).map((target) => ({ command, target: removeQuotes(target), base: "" }))
    ),
    ...[...text.matchAll(IMPORT)].map(([, command = "", folder = "", file = ""]) => {
      const base = command.startsWith("sub") ? posix.dirname(path).replace(/^\.$/, "") : ""
      const directory = folder.trim() || "."
      return { command, target: posix.join(directory, file.trim()), base, directory: posix.join(base, directory) }
    }),
    ...[...text.matchAll(UNBRACED_INPUT)].map(([, command = "", target = ""]) => ({ command, target, base: "" })),
    ...[...text.matchAll(BIBLATEX)].flatMap(([, options = ""]) => biblatexStyles(options)),
    ...[...text.matchAll(FONT)].flatMap(([, before = "", name = "", after = ""]) => fontFiles(name, before + after))
  ]
  return rows.flatMap((row) =>
    expandMacros(row.target, macros)
      // Skips targets with a macro parameter, whose value is unknown here.
      .filter((target) => target && !/[\\#]/.test(target))
      .map((target) => ({ ...row, target, isGuess: target !== row.target }))
  )
}

export function expandMacros(target: string, macros: Macros): string[] {
  const [macro = "", name = ""] = /\\([a-zA-Z]+)\s*/.exec(target) ?? []
  const texts = macros.get(name)
  return texts
    ? [...texts].flatMap((text) =>
        expandMacros(
          target.replace(macro, () => text),
          macros
        )
      )
    : [target]
}

/** Adds the macros that the text defines as plain text, such as a folder's name. */
export function addTextMacros(macros: Map<string, ReadonlySet<string>>, text: string) {
  for (const [, name = "", value = ""] of text.matchAll(DEFINITION))
    macros.set(name, new Set(macros.get(name)).add(value))
}

/**
 * Returns the files that may be missing, because the text tests for them, writes them or reads them under a condition.
 */
export function optionalFiles({ path, text }: SourceText) {
  const passages = [...text.matchAll(CONDITIONAL)].map(([passage]) => passage).join("\n")
  return [
    ...[...text.matchAll(OPTIONAL_FILE)].map(([, name = ""]) => name.trim()),
    ...references({ path, text: passages }).map(({ target }) => target)
  ]
}

/** Returns all arguments that may name an image, since documents wrap \includegraphics in macros of their own. */
export const possiblePictures = (text: string) =>
  new Set([...text.matchAll(PLAIN_ARGUMENT)].map(([, name = ""]) => name.trim()))

/** Returns the folders that \input@path adds to the search for inputs. */
export const inputFolders = (text: string) =>
  [...text.matchAll(INPUT_PATH)].flatMap(([, folders = ""]) => foldersIn(folders))

/** Returns the patterns of image names in the document's own macros, such as "\dir/#1". */
export const macroPictures = (text: string) =>
  [...text.matchAll(MACRO_PICTURE)].map(([, name = ""]) => name.replace(/#+(?=\d)/g, "#"))

/** Returns the arguments that stand beside each other, such as "夜间" and "曲线" in `\fig{夜间}{曲线}`. */
export const argumentRows = (text: string) =>
  Array.from(text.matchAll(ARGUMENT_ROW), ([row]) =>
    Array.from(row.matchAll(/\{([^{}]*)\}/g), ([, name = ""]) => name.trim())
  )

/**
 * Returns the names that a pattern with several parameters can mean for a row of arguments. The first parameter can be
 * optional, so the pattern may begin at any of them.
 */
export function fillParameters(pattern: string, row: readonly string[]) {
  const numbers = Array.from(pattern.matchAll(PARAMETER), ([, number]) => Number(number))
  const first = Math.min(...numbers)
  const distance = Math.max(...numbers) - first
  if (distance === 0) return []
  return row
    .slice(distance)
    .map((_, start) => pattern.replace(PARAMETER, (_, number) => row[start + Number(number) - first] ?? ""))
}

/**
 * Returns references to the files that the text's own macros load, with a "*" for the macro's argument, such as
 * "module/*" for `\RequirePackage{module/#1}`.
 */
export const macroInputs = (text: string): Reference[] =>
  [...text.matchAll(FILE_COMMAND)].flatMap(([, command = "", argument = ""]) => {
    // LaTeX3 ignores spaces.
    const target = argument.replace(/\s+/g, "").replace(/#+\d/g, "*")
    // With nothing before it, the argument could be any word of the text.
    const isPattern = /^[^*\\]+\*[^*\\]*$/.test(target)
    return isPattern && commands[command]?.kind !== "graphic" ? { command, target, base: "", isGuess: true } : []
  })

/** Returns all arguments that may name such a file. */
export const possibleInputs = (text: string) => Array.from(text.matchAll(NAME_ARGUMENT), ([, name = ""]) => name)

/** Returns the paths that an input can mean: beside the text or at the project's root, with and without an extension. */
export const inputPaths = (path: string, target: string, extension: string) =>
  [posix.dirname(path), ""]
    .map((folder) => posix.join(folder, target))
    .flatMap((input) => [input, `${input}.${extension}`])

/** Removes comments, code listings, disabled passages, and everything after the end of the document. */
export const uncomment = (text: string) => cutAfterEnd(text.replace(NOT_CODE, " ").replace(DISABLED_PASSAGE, ""))

function cutAfterEnd(code: string) {
  let next = 0
  for (const { 0: mark, 1: environment, index } of code.matchAll(END_COMMAND)) {
    if (index < next) continue
    if (environment) next = code.indexOf(`\\end{${environment}}`, index)
    // An \endinput may stand inside a condition, so it counts only if no \fi follows.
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

/** Removes quotes, which protect spaces in a name, and braces, which protect dots. */
const removeQuotes = (target: string) => target.replace(/["{}]/g, "").trim()

/** Returns the files of a font and its faces. Absolute paths are left out, because they are fonts of the system. */
function fontFiles(name: string, options: string) {
  const valuesOf = (option: string) =>
    [...options.matchAll(new RegExp(String.raw`\b${option}\s*=\s*\{?([^,{}[\]]+)`, "g"))].map(([, value = ""]) =>
      value.trim()
    )
  const [folder = ""] = valuesOf("Path")
  const [extension = ""] = valuesOf("Extension")
  return [name, ...valuesOf(String.raw`\w{1,50}Font`).map((face) => face.replace("*", name))]
    .map((face) => posix.join(folder, face + extension))
    .filter((target) => !/^([/~.]|[a-z]:)/i.test(target))
    .map((target) => ({ command: "setmainfont", target, base: "" }))
}

const biblatexStyles = (options: string) =>
  [...options.matchAll(/style\s*=\s*([\w.-]+)/g)].flatMap(([, target = ""]) =>
    ["RequireBibliographyStyle", "RequireCitationStyle"].map((command) => ({ command, target, base: "" }))
  )

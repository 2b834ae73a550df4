// Finds the commands of a line that run without a question.

import { evaluate, hasRule } from "#server/config/permission/rule.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { projectRoot } from "#server/runtime/instance/instance.ts"
import { isText, keepsPrograms, mayRun, runsDocumentsIn } from "#server/tool/changed-program.ts"
import { bareName, type ShellCommand, type ShellGrammar } from "#server/tool/shell/command.ts"
import { entersUnknownFolder, isDirectoryChange, maxPlaces } from "#server/tool/shell/folder.ts"
import { fileTest, isPlainLine } from "#server/tool/shell/harmless.ts"
import {
  editedPaths,
  findAllowed,
  findReadFolders,
  findViews,
  type Reader,
  type View,
  viewsOf
} from "#server/tool/shell/reading.ts"
import { patternsUnder } from "#server/tool/shell/spelling.ts"

interface Unasked {
  /** The commands that can't change anything. */
  readonly harmless: ReadonlySet<ShellCommand>
  /** The commands that need no permission. */
  readonly unasked: ReadonlySet<ShellCommand>
  /** Programs that write their output into files. Their permission is the one that they need without that. */
  readonly withoutOutput: ReadonlyMap<ShellCommand, ShellCommand>
  /** The files that the line changes unasked. */
  readonly edits: readonly string[]
}

interface Options {
  readonly grammar: ShellGrammar
  readonly reader: Reader
}

/**
 * Also returns the folders outside the project that the user is asked about. If the line only reads there, that question
 * replaces those about its commands: the answer "always" then holds for `diff` and `grep` as it does for the read tool.
 */
export async function findUnaskedBeyond(
  line: string,
  commands: readonly ShellCommand[],
  { grammar, reader, placesOf }: Options & { readonly placesOf: ReadonlyMap<ShellCommand, readonly string[]> }
) {
  const found = { ...(await findUnasked(line, commands, { grammar, reader })), outside: reader.outside }
  if (found.harmless.size < commands.length || found.unasked.size === commands.length) return found
  const outside = [...new Set([...reader.outside, ...(await findReadFolders(commands, placesOf, reader))])]
  const withFolders = await findUnasked(line, commands, { grammar, reader: { ...reader, outside } })
  return withFolders.unasked.size === commands.length ? { ...withFolders, outside } : found
}

async function findUnasked(
  line: string,
  commands: readonly ShellCommand[],
  { grammar, reader }: Options
): Promise<Unasked> {
  // `cd` to a known folder only needs permission for that.
  const unasked = new Set(commands.filter((command) => isDirectoryChange(command) && !entersUnknownFolder(command)))
  const withoutOutput = new Map<ShellCommand, ShellCommand>()
  const isPlain = isPlainLine(line, grammar) && holdsOnly(line, commands) && !commands.some(entersUnknownFolder)
  if (!isPlain || commands.some(({ isGuess }) => isGuess) || reader.places.length >= maxPlaces)
    return { harmless: new Set(), unasked, withoutOutput, edits: [] }

  const views = new Map<ShellCommand, Awaited<ReturnType<typeof findViews>>>()
  for (const command of commands) {
    const found = await findViews(command, reader)
    if (found.length > 0) views.set(command, found)
  }
  const harmless = new Set(commands.filter((command) => views.get(command)?.every(isHarmless)))
  // Another command could change what later ones mean, as `alias` does, but not from within a pipe.
  const isKnown = (command: ShellCommand, index: number) =>
    views.has(command) || isProgram(command) || commands[index + 1]?.isPiped
  if (!commands.every(isKnown)) return { harmless, unasked, withoutOutput, edits: [] }

  const edits: string[] = []
  const newFolders = new Set<string>()
  const programs = commands.filter((command) => !views.has(command))
  const canEdit = findEditable(commands, programs, reader)
  const lineReader = { ...reader, storesVersions: programs.some(isGit) }
  for (const command of commands) {
    const usages = views.get(command)
    // The user's rules also apply to harmless commands.
    if (usages && patternsUnder(reader.rules, command).some(({ pattern }) => hasRule("bash", pattern, reader.rules)))
      continue
    const allowed = await findAllowed(command, usages ?? (await findOutput(command, lineReader)), lineReader)
    if (allowed === undefined) continue
    const changed = editedPaths(allowed)
    const isNewFolder = bareName(command.words[0]!.value) === "mkdir"
    if (!harmless.has(command) && !(await canEdit(command, isNewFolder ? [] : changed))) continue
    if (usages) unasked.add(command)
    else withoutOutput.set(command, leaveOutOutput(command))
    const places = await Promise.all(changed.map(resolveLinks))
    if (isNewFolder) places.forEach((place) => newFolders.add(place))
    else edits.push(...places)
  }
  const areFolders = await Promise.all(edits.map(isDirectory))
  const changedFiles = edits.filter((place, index) => !areFolders[index] && !newFolders.has(place))
  return { harmless, unasked, withoutOutput, edits: changedFiles }
}

/**
 * Returns a function that tells whether a command may change files unasked beside the programs of the line. Undo knows
 * nothing of what a program has written before, so it couldn't bring that back. Nor may a program run what was changed.
 */
function findEditable(commands: readonly ShellCommand[], programs: readonly ShellCommand[], reader: Reader) {
  const first = commands.findIndex((command) => programs.includes(command))
  // All commands of a pipe begin at the same time.
  const next = commands.findIndex(({ isPiped }, index) => first >= 0 && index > first && !isPiped)
  const beginning = next < 0 ? commands : commands.slice(0, next)
  const lines = programs.map(({ text, textWithoutOutput = text }) => textWithoutOutput)
  return async (command: ShellCommand, paths: readonly string[]) => {
    if (paths.length === 0) return true
    if (commands.some(isGit)) return false
    if (programs.length === 0) return true
    if (!beginning.includes(command) || reader.outside.length > 0 || !paths.every(isText)) return false
    if (lines.some((line) => paths.some((path) => mayRun(line, path)))) return false
    const root = projectRoot(reader.instance)
    const found = await Promise.all(lines.map((line) => runsDocumentsIn(line, reader.places, root)))
    return !found.includes(true)
  }
}

/** Returns the files into which a program writes its output, as `findViews` does. */
async function findOutput(command: ShellCommand, reader: Reader) {
  const { prefix, text, textWithoutOutput = text, files, inputFiles = [], ignoresCase = false } = command
  const written = files.filter((word) => !inputFiles.includes(word))
  const hasOutput = written.length > 0 && prefix === "" && textWithoutOutput !== text && !ignoresCase
  const [rule, other] = [text, textWithoutOutput].map((one) => evaluate("bash", one, reader.rules))
  const hasOwnRule = rule!.pattern !== other!.pattern || rule!.action !== other!.action
  if (!hasOutput || hasOwnRule) return []
  const views = await viewsOf(
    written.map((word) => ({ use: "EDITED", word })),
    command,
    reader
  )
  return views === undefined ? [] : [views]
}

const leaveOutOutput = (command: ShellCommand): ShellCommand => ({
  ...command,
  text: command.textWithoutOutput ?? command.text,
  files: command.inputFiles ?? []
})

/** What the line changes could be settings of git. */
const isGit = ({ words }: ShellCommand) => bareName(words[0]?.value ?? "") === "git"

const isHarmless = (views: readonly View[]) => editedPaths(views).length === 0

/** Whether there are only separators around the commands, and no keywords such as "for". */
const holdsOnly = (line: string, commands: readonly ShellCommand[]) =>
  separators.test(commands.reduce((rest, { text }) => rest.replace(text, ""), line))

const separators = new RegExp(String.raw`^(?:[\s;&|]|2>&1|[12]?> ?/dev/null|${fileTest})*$`, "u")

/**
 * Whether it is a program, which can't change the meaning of the line's other commands. An archive or an older version
 * could hold links to files that the agent may not read.
 */
function isProgram({ prefix, text, words, ignoresCase }: ShellCommand) {
  const name = bareName(words[0]?.value ?? "")
  if (prefix !== "") return false
  if (name === "git") return keepsPrograms(text)
  // PowerShell has some of these names for commands of its own.
  return programs.has(name) || (!ignoresCase && /^(cp|mkdir|mv|rm|touch)$/.test(name))
}

const programs = new Set(
  `bash bibtex biber conda convert docker gcc gnuplot java julia jupyter latexmk lualatex magick make matlab node npm
  octave pandoc pdflatex pdftotext pip pip3 python python3 quarto Rscript sh sqlite3 stata texcount typst
  xelatex`.split(/\s+/)
)

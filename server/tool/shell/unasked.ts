// Finds the commands of a line that run without a question.

import { hasRule } from "#server/config/permission/rule.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { keepsPrograms } from "#server/tool/changed-program.ts"
import { bareName, type ShellCommand, type ShellGrammar } from "#server/tool/shell/command.ts"
import { entersUnknownFolder, isDirectoryChange, maxPlaces } from "#server/tool/shell/folder.ts"
import { fileTest, isPlainLine } from "#server/tool/shell/harmless.ts"
import { patternsOf } from "#server/tool/shell/pattern.ts"
import { editedPaths, findAllowed, findViews, type Reader, type View } from "#server/tool/shell/reading.ts"

interface Unasked {
  /** The commands that can't change anything. */
  readonly harmless: ReadonlySet<ShellCommand>
  /** The commands that need no permission. */
  readonly unasked: ReadonlySet<ShellCommand>
  /** The files that these change. */
  readonly edits: readonly string[]
}

export async function findUnasked(
  line: string,
  commands: readonly ShellCommand[],
  { grammar, reader }: { readonly grammar: ShellGrammar; readonly reader: Reader }
): Promise<Unasked> {
  // `cd` to a known folder only needs permission for that.
  const unasked = new Set(commands.filter((command) => isDirectoryChange(command) && !entersUnknownFolder(command)))
  const isPlain = isPlainLine(line, grammar) && holdsOnly(line, commands) && !commands.some(entersUnknownFolder)
  if (!isPlain || commands.some(({ isGuess }) => isGuess) || reader.places.length >= maxPlaces)
    return { harmless: new Set(), unasked, edits: [] }

  const views = new Map<ShellCommand, Awaited<ReturnType<typeof findViews>>>()
  for (const command of commands) {
    const found = await findViews(command, reader)
    if (found.length > 0) views.set(command, found)
  }
  const harmless = new Set(commands.filter((command) => views.get(command)?.every(isHarmless)))
  // Another command could change what later ones mean, as `alias` does.
  if (!commands.every((command) => views.has(command) || isProgram(command))) return { harmless, unasked, edits: [] }

  const edits: string[] = []
  const newFolders = new Set<string>()
  for (const [command, usages] of views) {
    // The user's rules also apply to harmless commands.
    if (patternsOf(command).some(({ pattern }) => hasRule("bash", pattern, reader.rules))) continue
    // Undo knows nothing of what a program has written before, so it couldn't bring that back.
    if (!harmless.has(command) && (views.size < commands.length || commands.some(isGit))) continue
    const allowed = await findAllowed(command, usages, reader)
    if (allowed === undefined) continue
    unasked.add(command)
    const places = await Promise.all(editedPaths(allowed).map(resolveLinks))
    if (bareName(command.words[0]!.value) === "mkdir") places.forEach((place) => newFolders.add(place))
    else edits.push(...places)
  }
  const areFolders = await Promise.all(edits.map(isDirectory))
  return { harmless, unasked, edits: edits.filter((place, index) => !areFolders[index] && !newFolders.has(place)) }
}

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

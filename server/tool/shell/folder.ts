// Finds the files and folders that a command line touches and that need a permission besides that for the command.

import { isAbsolute, parse, posix, resolve, sep } from "node:path"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { projectRoot } from "#server/runtime/instance/instance.ts"
import { outsidePattern, type ProjectFolders, projectPath } from "#server/tool/external-directory.ts"
import { needsOwnPermission } from "#server/tool/file/rules.ts"
import {
  bareName,
  isDevice,
  type ShellCommand,
  type ShellStep,
  type ShellWord,
  unknownText
} from "#server/tool/shell/command.ts"

const CWD = new Set(["cd", "chdir", "pop-location", "popd", "pushd", "push-location", "set-location"])

/** Commands whose arguments are files. */
const FILES = new Set(
  `add-content cat chmod chown clear-content copy-item cp get-childitem get-content head ln ls mkdir move-item mv new-item
  out-file remove-item rename-item rm rmdir set-content tail tee tee-object touch truncate wc ${[...CWD].join(" ")}`.split(
    /\s+/
  )
)

/** More such commands, in the shells of Windows. */
const WINDOWS_FILES = new Set(
  `ac clc copy cpi del dir erase gc gci md mi mkdir move ni rd ren rename ri rmdir rni robocopy sc type
  xcopy`.split(/\s+/)
)

/** Of all these commands, the ones that only read. */
const READERS = new Set(
  `cat dir gc gci get-childitem get-content head ls tail type wc ${[...CWD].join(" ")}`.split(/\s+/)
)

/** Converts a path of the shell to one for Node. */
type ToNative = (path: string) => string | Promise<string>

/** Returns the patterns to ask for, in the order of the line, and the folders in which each command may run. */
export async function findTouchedFolders(
  steps: readonly ShellStep[],
  cwd: string,
  instance: ProjectFolders,
  toNative: ToNative
) {
  const outside = new Set<string>()
  const addIfOutside = async (path: string) => {
    if (isDevice(path)) return
    // Of "data/*/a.csv", only "data" is known.
    const [, folder] = /^(.*?[\\/])[^\\/]*[*?][^\\/]*[\\/]/s.exec(path) ?? []
    const pattern = await outsidePattern(instance, folder ?? path, { isRecursive: folder !== undefined })
    if (pattern !== undefined) outside.add(pattern)
  }
  await addIfOutside(cwd)

  /** The possible working directories of the next command. */
  let places: readonly string[] = [cwd]
  const visited = new Set(places)
  const placesOf = new Map<ShellCommand, readonly string[]>()
  const outerPlaces: (readonly string[])[] = []
  for (const step of steps) {
    if (step === "enter") outerPlaces.push(places)
    else if (step === "leave") places = outerPlaces.pop()!
    else {
      placesOf.set(step, places)
      // For `cd`, "link/.." is the folder with the link; for other commands, the parent of the link's target.
      const locate = isDirectoryChange(step) ? resolve : joinUnresolved
      for (const path of pathsOf(step)) {
        const native = isDevice(path) ? path : await toNative(path)
        for (const place of places) await addIfOutside(locate(place, native))
      }
      if (isDirectoryChange(step)) places = limitPlaces(await changeDirectory(step, places, [...visited], toNative))
      for (const place of places) visited.add(place)
    }
  }
  return { outside: [...outside], visited: [...visited], placesOf }
}

/**
 * Returns the files that the line may change and that other programs run, or that configure this one. A relative path is
 * treated as if it were below every folder that the line enters.
 */
export function protectedFiles(steps: readonly ShellStep[], cwd: string, instance: ProjectFolders) {
  const commands = steps.filter((step) => typeof step !== "string")
  const enteredFolders = [projectPath(instance, cwd), ...commands.filter(isDirectoryChange).flatMap(pathsOf)]
  const changed = commands.flatMap((command) => (isReader(command) ? command.files.flatMap(pathOf) : pathsOf(command)))
  const nameOf = (path: string) => (isAbsolute(path) ? path : posix.join(...enteredFolders, path))
  const root = projectRoot(instance)
  return changed.filter((path) => !isDevice(path) && needsOwnPermission(nameOf(path), { root }))
}

/** Returns the files that a command changes, as far as the line shows it. Of "cp a b", that is only "b". */
export function changedPaths(command: ShellCommand): readonly string[] {
  const { words, files, inputFiles = [] } = command
  const output = files.filter((file) => !inputFiles.includes(file)).flatMap(pathOf)
  if (isReader(command)) return output
  const program = bareName(words[0]?.value ?? "").toLowerCase()
  const hasOption = (option: RegExp) => words.some(({ value }) => option.test(value))
  const isInPlace = /^(sed|perl)$/.test(program) && hasOption(/^-([Ealnprsuwz0]*i|-in-place)/)
  const takesFiles = isInPlace || /^(install|rsync)$/.test(program)
  const paths = takesFiles ? words.slice(1).flatMap(pathOf) : pathsOf({ ...command, files: [] })
  if (!copiers.has(program)) return [...output, ...paths]
  return [...output, ...(hasOption(/^-t$/) ? paths.slice(0, 1) : paths.slice(1).slice(-1))]
}

const copiers = new Set(["copy", "copy-item", "cp", "cpi", "install", "ln", "rsync", "xcopy"])

const isReader = ({ words }: ShellCommand) => READERS.has(bareName(words[0]?.value ?? "").toLowerCase())

/** Whether the command only changes the directory. */
export function isDirectoryChange({ prefix, words, files, ignoresCase, isGuess }: ShellCommand) {
  if (isGuess) return false
  const [name = "", ...args] = words.map(({ value }) => value)
  // In zsh, "cd a b" replaces a part of the current path.
  if (!ignoresCase && args.filter((arg) => !arg.startsWith("-")).length > 1) return false
  return CWD.has(ignoresCase ? name.toLowerCase() : name) && prefix === "" && files.length === 0
}

/** Whether only the running shell knows which folder the command enters. A wildcard can match a link that leads out. */
export const entersUnknownFolder = (command: ShellCommand) =>
  isDirectoryChange(command) &&
  (!hasKnownForm(command) || command.words.some(({ value }) => value.includes(unknownText) || /[*?]/.test(value)))

/**
 * With "-P", "link/.." is the parent of the link's target, and a number stands for an earlier folder. In zsh, `pushd` alone
 * can enter the home directory.
 */
function hasKnownForm({ words, ignoresCase = false }: ShellCommand) {
  const [name, ...args] = words.map(({ value }) => value)
  const [target, ...others] = args[0] === "--" ? args.slice(1) : args
  if (ignoresCase) return true
  return target === undefined ? name !== "pushd" : others.length === 0 && /^(-$|(?![-+]))/.test(target)
}

/**
 * Whether each `cd` of the line surely runs, and only once. In zsh, the last one of a pipe also counts for later
 * commands.
 */
export function hasKnownFolders(line: string, commands: readonly ShellCommand[]) {
  const lastChange = commands.findLastIndex(isDirectoryChange)
  const before = commands.slice(0, lastChange)
  const isChain = commands.every(({ guardsNext }, at) => guardsNext || (commands[at + 1]?.isPiped ?? true))
  return (
    lastChange < 0 ||
    ((isChain || before.every(isDirectoryChange)) &&
      !commands.some((command) => (command.isPiped && isDirectoryChange(command)) || entersUnknownFolder(command)) &&
      !/\|\||\bdo\b/.test(line))
  )
}

/** On Windows, "\\x" is on the current drive, and "D:x" is relative to the current folder of drive D. */
export function joinUnresolved(folder: string, path: string) {
  const { root } = parse(path)
  if (root === "") return folder + sep + path
  if (!isAbsolute(path)) return resolve(folder, root) + sep + path.slice(root.length)
  return /^[/\\](?![/\\])/.test(path) ? parse(folder).root + path.slice(1) : path
}

/** A line that might enter more folders than this isn't followed exactly. */
export const maxPlaces = 32

/** Every `cd` that may fail doubles the places. Keeps those nearest to the root, from which ".." leads out first. */
const limitPlaces = (places: readonly string[]) =>
  [...new Set(places)].toSorted((one, other) => one.split(sep).length - other.split(sep).length).slice(0, maxPlaces)

async function changeDirectory(
  { words, guardsNext, hasSlashOptions }: ShellCommand,
  places: readonly string[],
  visited: readonly string[],
  toNative: ToNative
): Promise<readonly string[]> {
  const name = words[0]!.value.toLowerCase()
  const args = words.slice(1).filter(({ value }) => !(hasSlashOptions && /^\/d$/i.test(value)))
  const isWayBack = args.length === 0 ? /^(pop|push)/.test(name) : /^[-+]$/.test(args[0]!.value)
  // In cmd.exe, "cd" without arguments prints the folder.
  if (hasSlashOptions && args.length === 0 && !isWayBack) return places
  if (isWayBack) return visited
  const target = args.find(({ value }) => !value.startsWith("-"))
  const [written] = target === undefined ? [Path.home] : pathOf({ ...target, value: expandBraces(target.value)[0]! })
  if (written === undefined) return places
  const path = await toNative(written)
  const next = places.map((place) => resolve(place, path))
  // If the `cd` fails, the rest of the line runs in the old folder.
  return guardsNext || (await Promise.all(next.map(isDirectory))).every(Boolean) ? next : [...places, ...next]
}

function pathsOf(command: ShellCommand) {
  const { words, files, ignoresCase = false, hasSlashOptions = false } = command
  const [name, ...args] = words
  const program = bareName(name?.value ?? "").toLowerCase()
  const isWindowsCommand = ignoresCase && WINDOWS_FILES.has(program)
  const options = isDirectoryChange(command) ? /^\/d$/i : /^\//
  const fileArguments =
    hasSlashOptions && (isWindowsCommand || isDirectoryChange(command))
      ? args.filter(({ value }) => !options.test(value))
      : args
  return [...files, ...(isWindowsCommand || FILES.has(program) ? fileArguments : [])]
    .flatMap((word) =>
      (ignoresCase ? pathsInList(word) : expandBraces(word.value)).map((value) => ({ ...word, value }))
    )
    .flatMap(pathOf)
}

/** In the shells of Windows, "a,b" is two files and "-Path:a" an option with its value. */
function pathsInList({ text, value }: ShellWord) {
  const path = value.replace(/^-\w+:/, "")
  return /^["']/.test(text) ? [path] : [...new Set([path, ...path.split(/[,;=+]/)])]
}

/** Expands braces as bash does: "{a,../b}". Treats patterns that may match "..", such as ".?", as "..". */
function expandBraces(value: string, budget = 100): readonly string[] {
  const [, before, list, after] = /^(.*)\{([^{}]*,[^{}]*)\}(.*)$/s.exec(value) ?? []
  if (list === undefined) return [value.replace(mayBeParent, "..")]
  const ways = list.split(",")
  if (ways.length > budget) return [".."]
  return ways.flatMap((way) => expandBraces(`${before}${way}${after}`, budget / ways.length))
}

const mayBeParent = /(?<=^|\/)\.([?*[][^/]*(?=\/)|\?$|\[[^!^/][^/]*$)/g

/** The known beginning of a path argument. An option is not a path, but its value ("--out=a") may be one. */
function pathOf({ value }: ShellWord) {
  const path = value.startsWith("-") ? (/^--[\w-]+=(.+)/s.exec(value)?.[1] ?? "") : value
  const end = path.indexOf(unknownText)
  const known = end < 0 ? path : path.slice(0, Math.max(path.lastIndexOf("/", end), path.lastIndexOf(sep, end)) + 1)
  return known === "" ? [] : [known]
}

// Finds out whether a command reads only files that the agent may read without asking. "Always" for all commands such as
// "cat" covers no others.

import type { PermissionRuleset } from "#common/permission.ts"
import { evaluate, evaluateFile } from "#server/config/permission/rule.ts"
import { Glob } from "#server/runtime/file/glob.ts"
import { isOnOtherHost, withoutStream } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { projectRoot } from "#server/runtime/instance/instance.ts"
import { outsidePattern, type ProjectFolders, projectPath } from "#server/tool/external-directory.ts"
import { bareName, type ShellCommand, type ShellWord } from "#server/tool/shell/command.ts"
import { joinUnresolved } from "#server/tool/shell/folder.ts"

interface Reader {
  readonly instance: ProjectFolders
  readonly rules: PermissionRuleset
  /** The folders in which the command may run. */
  readonly places: readonly string[]
  readonly toNative: (path: string) => string | Promise<string>
}

export async function showsOnlyOpenFiles(command: ShellCommand, reader: Reader) {
  const { words, files, ignoresCase = false, hasSlashOptions, isPiped, isVague } = command
  const [name, ...args] = words
  const program = bareName(name?.value ?? "")
  const programs = hasSlashOptions ? readersInCmd : ignoresCase ? readersInPowerShell : readers
  if (!programs.has(ignoresCase ? program.toLowerCase() : program)) return false
  const fileArguments = program === "grep" ? searchedFiles(args) : args
  // Another command names the files.
  if (isVague || fileArguments === undefined) return false
  if (isPiped && programs === readersInPowerShell && pipedFileReaders.has(program.toLowerCase())) return false
  // After "--", a file's name can begin with "-" too.
  const optionsEnd = args.findIndex(({ value }) => value === "--")
  if (optionsEnd >= 0 && args.slice(optionsEnd + 1).some(({ value }) => value.startsWith("-"))) return false
  for (const word of [...fileArguments, ...files]) {
    const paths = await pathsOf(word, ignoresCase, reader)
    if (paths === undefined) return false
    for (const path of paths) if (!(await canRead(path, reader))) return false
  }
  return true
}

/** Programs that show files, and can neither write, send nor start anything. */
const readers = new Set(["cat", "grep", "head", "tail", "wc"])
/** In PowerShell, these also show the files that a pipe passes to them. */
const pipedFileReaders = new Set(["cat", "gc", "get-content", "type"])
const readersInPowerShell = new Set([...readers, ...pipedFileReaders])
const readersInCmd = new Set(["type"])

/** Returns the arguments of `grep` that may be files, or undefined if it reads whole folders. */
function searchedFiles(args: readonly ShellWord[]) {
  const hasOption = (pattern: RegExp) => args.some(({ value }) => pattern.test(value))
  if (hasOption(/^-(?!-)\w*([rRd]|f.)|^--(r|de|di)/)) return undefined
  // Without an option for it, the text to search for comes first. In LaTeX, it often looks like a path: "\\cite".
  const first = hasOption(/^-(?!-)\w*[ef]|^--(f|$)/) ? undefined : args.find(({ value }) => !value.startsWith("-"))
  return first !== undefined && isOneArgument(first) ? args.filter((word) => word !== first) : args
}

/** Whether the program gets the word as it is. The shell can make several files of a variable or a pattern. */
const isOneArgument = ({ text, value, code }: ShellWord) =>
  value === code && (/^('[^']*'|"[^"]*")$/s.test(text) || !/[*?[\](){}]/.test(text))

/** Returns the files that an argument may name, or undefined if they are not known before the command runs. */
async function pathsOf(word: ShellWord, ignoresCase: boolean, { places, toNative }: Reader) {
  const { value, code } = word
  // PowerShell and cmd.exe also read lists and patterns in quotes.
  if (ignoresCase && /[*?[\],;+]/.test(value)) return undefined
  if (isOneArgument(word)) {
    const name = value.startsWith("-") ? /^-[\w-]+[=:](.+)/s.exec(value)?.[1] : value
    if (name === undefined) return []
    const path = await toNative(name)
    return places.map((place) => joinUnresolved(place, path))
  }
  // All shells read "*" and "?" alike.
  if (value !== code || /^[/-]|[[\](){}]|\*\*|\.\./.test(value)) return undefined
  const matches = places.map((cwd) =>
    Glob.scan(value, { cwd, absolute: true, dot: true, include: "all", symlink: true })
  )
  return (await Promise.all(matches)).flat()
}

async function canRead(path: string, { instance, rules }: Reader) {
  if (isOnOtherHost(instance.directory, path)) return false
  const place = await resolveLinks(withoutStream(path))
  const names = [withoutStream(path), place].map((file) => projectPath(instance, file))
  const root = projectRoot(instance)
  if (names.some((name) => evaluateFile("read", name, root, rules).action !== "allow")) return false
  const outside = await outsidePattern(instance, path)
  return outside === undefined || evaluate("external_directory", outside, rules).action === "allow"
}

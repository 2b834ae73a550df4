// The text of a command to match with permission rules, and the pattern to allow if the user answers "always".

import { bareName, nameOf, type ShellCommand, type ShellWord } from "#server/tool/shell/command.ts"

export interface CommandPattern {
  readonly pattern: string
  /** Undefined if a rule would allow more than the user has seen. */
  readonly always: string | undefined
}

/**
 * All returned patterns have to be allowed, so that a rule for "rm" also applies to "X=1 rm" and "/bin/rm". `isReader`
 * tells that the command only shows files that the agent may read.
 */
export function patternsOf(command: ShellCommand, isReader = false): readonly CommandPattern[] {
  const { prefix, text, words, files, isGuess, isVague } = command
  const [program, ...rest] = words
  if (program === undefined || isGuess)
    return [{ pattern: text, always: isVague || files.some(isVariable) ? undefined : exactRule(text) }]

  const path = nameOf(program)
  const name = bareName(path)
  const isKnown = !isVague && !/[$`]/.test(prefix) && ![...words, ...files].some(isVariable) && !readsCode(command)
  const toPattern = (pattern: string, general?: string): CommandPattern => ({
    pattern,
    always: general ?? (isKnown ? exactRule(pattern) : undefined)
  })
  const general = harmlessRule(name, command, isReader)
  return [
    ...(prefix === "" ? [] : [toPattern(`${prefix} ${text}`)]),
    toPattern(text, path === name ? general : undefined),
    ...(isFullName.test(path) ? [toPattern([name, ...rest.map((word) => word.text)].join(" "), general)] : [])
  ]
}

/** An absolute path, or a name with an extension of Windows. Any other path is a file of the project. */
const isFullName = /^([/\\]|[a-z]:)|\.(exe|com|cmd|bat)$/i

/** In a rule, a final " *" stands for any arguments. */
const exactRule = (text: string) => (text.endsWith(" *") ? undefined : text)

/** In "python3 $file", the next value of the variable could be any other file. */
const isVariable = ({ value, code }: ShellWord) => value !== code && /[$%`]/.test(code)

/** The pattern doesn't show what a program gets from a pipe or a here-document. Most can run it as code. */
const readsCode = ({ words, input, isPiped }: ShellCommand) =>
  (isPiped === true || input !== undefined) && !dataReaders.has(words[0]!.value)
const dataReaders = new Set(["cut", "sort", "uniq"])

/** Returns a rule for all commands of the program, if none of them can write, send or start anything. */
function harmlessRule(
  name: string,
  { words, files, text, ignoresCase, hasSlashOptions }: ShellCommand,
  isReader: boolean
) {
  // The shell itself reads or writes the files of redirections, whatever the program does.
  if (files.length > 0 && (!isReader || text.includes(">"))) return undefined
  const command = name === "git" ? `git ${words[1]?.text}` : name
  const programs = hasSlashOptions ? harmlessInCmd : harmlessPrograms
  return isReader || programs.has(ignoresCase ? command.toLowerCase() : command) ? `${command} *` : undefined
}

/** Only those for which this holds with any arguments, on any system. `sort` and "git log" can write a file. */
const harmlessPrograms = new Set(
  `basename, dir, dirname, echo, format-table, gci, get-childitem, git ls-files, git rev-parse, git status, ls,
  measure-object, out-string, pwd, select-object, sleep, sort-object, tr, true, which`.split(/,\s+/)
)

/** Any other name can be that of a program in the current folder, which cmd.exe searches first. */
const harmlessInCmd = new Set(["dir", "echo"])

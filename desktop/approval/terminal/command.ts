// The commands that only read, as the shell will understand them. Whatever is not surely one of them goes to the user.

interface ReadOnlyCommand {
  argv: readonly string[]
  /** The files and folders that it reads. */
  paths: readonly string[]
  git?: GitCommand
  /** Prints what stands in all the files below its paths. */
  searches?: boolean
}

export interface GitCommand {
  action: "status" | "branch" | "diff" | "log" | "show"
  /** Revisions and counts: what decides which changes are told of. */
  selection: readonly string[]
  /** After "--". */
  paths: readonly string[]
  printsContents: boolean
}

const MAX_LENGTH = 3000
const MAX_WORDS = 64

/**
 * A "~" within a word belongs to a revision. All else that a shell could expand has to be quoted. Chinese punctuation is
 * plain text, but PowerShell takes a long dash before a word for that of an option.
 */
const PLAIN = String.raw`(?!=)(?:[\p{L}\p{M}\p{N}_./:+=（）《》〈〉【】「」『』、，。：；！？·“”‘’-]|(?<=[^\s"'])—|(?<=[\p{L}\p{N}])~(?=\d))+`
const WORD = String.raw`(?:"[^"]*"|'[^']*'|${PLAIN})`
const WORDS = new RegExp(WORD, "gu")
const LINE = new RegExp(`^${WORD}(?: +${WORD})*$`, "u")
const SYNTAX = /[\p{Cc};&|<>`$\\(){}]/u
/** PowerShell takes these for quotes. */
const CURLY_QUOTES = /[“”„‘’‚‛]/

/** To Python, "-v" is no question for its version: it starts, and may load what lies in the folder. */
const VERSION_OPTIONS = /^(bun|node|npm|git) (--version|-v)$|^python3? (--version|-V)$/
const LISTERS = "ls dir get-childitem".split(" ")
const READERS = "cat head tail wc stat get-content get-item test-path".split(" ")

export function approvalTerminal(command: string): ReadOnlyCommand | undefined {
  const line = command.trim()
  if (line.length > MAX_LENGTH || SYNTAX.test(line) || !LINE.test(line)) return undefined
  const words = line.match(WORDS)!
  if (isPowerShell() && (CURLY_QUOTES.test(line) || words.some(fallsApart))) return undefined
  const argv = words.map((word) => word.replace(/^(["'])(.*)\1$/, "$2"))
  if (argv.length > MAX_WORDS) return undefined
  const [name = "", ...args] = argv
  const read = readingOf(name.toLowerCase(), args)
  return read?.paths.every(isLiteral) ? { argv, ...read } : undefined
}

/**
 * Older PowerShells give a program the double quotes within single ones as the ends of an argument, so that more options
 * may follow. To cmd.exe, single quotes hold nothing together.
 */
const fallsApart = (word: string) => /^'.*["\s]/.test(word)

const isPowerShell = () => process.platform === "win32" || /pwsh/i.test(process.env["SHELL"] ?? "")

/** Some programs expand patterns themselves, whatever the quotes. */
const isLiteral = (path: string) => path !== "" && !/[*?[\]~]/.test(path)

type Reading = Omit<ReadOnlyCommand, "argv">

function readingOf(name: string, args: string[]): Reading | undefined {
  if (name === "pwd" || name === "get-location") return args.length === 0 ? inPlace([]) : undefined
  if (VERSION_OPTIONS.test([name, ...args].join(" "))) return inPlace([])
  if (LISTERS.includes(name)) return listing(args)
  if (READERS.includes(name)) return reading(name, args)
  if (name === "rg" || name === "grep") return searching(name, args)
  if (name === "find") return finding(args)
  return name === "git" ? gitReading(args) : undefined
}

const inPlace = (paths: readonly string[]): Reading => ({ paths: paths.length > 0 ? paths : ["."] })

function listing(args: string[]) {
  const words = operands(args, /^(-[laAhFdrtS1]+|--all|--almost-all|--directory|-Path|-LiteralPath|-Force)$/)
  return words && inPlace(words)
}

function reading(name: string, args: string[]) {
  const counted = { head: /^-[nc]$/, tail: /^-[nc]$/, "get-content": /^-(TotalCount|Tail)$/ }[name]
  const paths = operands(args, /^(-[nclwmqv]+|-\d+|-Path|-LiteralPath|-TotalCount|-Tail)$/, counted)
  return paths && paths.length > 0 ? { paths } : undefined
}

function searching(name: "rg" | "grep", args: string[]) {
  // To rg, "-E" is an encoding, and the next word its value.
  const short = name === "rg" ? /^(-[nilcwFS]|--files)$/ : /^-[nilcwFE]$/
  const words = operands(args, new RegExp(`${short.source}|^--(line-number|ignore-case|fixed-strings)$`))
  if (!words) return undefined
  if (split(args).before.includes("--files")) return inPlace(words)
  const [pattern, ...paths] = words
  if (pattern === undefined || (name === "grep" && paths.length === 0)) return undefined
  return { ...inPlace(paths), searches: name === "rg" }
}

function finding(args: string[]) {
  const isTest = (arg: string | undefined) => /^-(i?name|type|maxdepth|mindepth)$/.test(arg ?? "")
  const isUnknown = (arg: string, index: number) => arg.startsWith("-") && (!isTest(arg) || isTest(args[index - 1]))
  if (args.some(isUnknown) || isTest(args.at(-1))) return undefined
  return inPlace(args.filter((arg, index) => !isTest(arg) && !isTest(args[index - 1])))
}

/** The words that are no options, nor the numbers behind `counted` ones. Nothing when an unknown option is among them. */
function operands(args: readonly string[], known: RegExp, counted?: RegExp) {
  const { before, after } = split(args)
  const isCount = (arg: string, index: number) => /^\d+$/.test(arg) && counted?.test(before[index - 1] ?? "")
  if (!before.every((arg) => !arg.startsWith("-") || known.test(arg))) return undefined
  return [...before.filter((arg, index) => !arg.startsWith("-") && !isCount(arg, index)), ...after]
}

/** Behind "--" there are no options any more. */
function split(args: readonly string[]) {
  const end = args.indexOf("--")
  return end < 0 ? { before: args, after: [] } : { before: args.slice(0, end), after: args.slice(end + 1) }
}

const COUNT = /^-n?[1-9]\d?$/
const FORMATS =
  /^(--stat|--numstat|--name-only|--name-status|--oneline|--(no-)?decorate|--no-ext-diff|--no-textconv|--patch|-p|-U0|--color=never)$/

const GIT_OPTIONS: Record<GitCommand["action"], RegExp> = {
  status: /^--(short|porcelain|branch)$/,
  branch: /^(--show-current|--list|-a|-r|-v|-vv)$/,
  diff: new RegExp(`${FORMATS.source}|^--(cached|staged)$`),
  log: new RegExp(`${FORMATS.source}|${COUNT.source}`),
  show: FORMATS
}

function gitReading([action, ...args]: string[]): Reading | undefined {
  if (!isGitAction(action)) return undefined
  const { before, after: paths } = split(args)
  const revisions = operands(before, GIT_OPTIONS[action])
  if (!revisions) return undefined
  // A name alone would make a branch, and to "diff" it may be a file or a revision.
  if (action !== "log" && action !== "show" && revisions.length > 0) return undefined
  const isPatch = before.some((arg) => /^(-p|--patch|-U0)$/.test(arg))
  // All that was ever changed is more than anybody can look through.
  if (action === "log" && isPatch && !args.includes("--")) return undefined
  const printsContents = action === "diff" || action === "show" || isPatch
  const selection = before.filter((arg) => !FORMATS.test(arg))
  return { ...inPlace(paths), git: { action, selection, paths, printsContents } }
}

const isGitAction = (action: string | undefined): action is GitCommand["action"] =>
  action !== undefined && Object.hasOwn(GIT_OPTIONS, action)

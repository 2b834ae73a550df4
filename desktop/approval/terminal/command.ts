// Recognizes shell commands that only read. Every other command is left to the user.

interface ReadOnlyCommand {
  argv: readonly string[]
  /** The files and folders that the command reads. */
  paths: readonly string[]
  git?: GitCommand
  /** Whether the command prints the contents of all files below its paths. */
  searches?: boolean
}

export interface GitCommand {
  action: "status" | "branch" | "diff" | "log" | "show"
  /** Revisions and counts, which select the changes to show. */
  selection: readonly string[]
  /** The paths after "--". */
  paths: readonly string[]
  printsContents: boolean
}

const MAX_LENGTH = 3000
const MAX_WORDS = 64

/**
 * Matches a word without characters that a shell could expand. A "~" is allowed only inside a revision. Chinese
 * punctuation is plain text, but PowerShell treats a long dash before a word as the beginning of an option.
 */
const PLAIN = String.raw`(?!=)(?:[\p{L}\p{M}\p{N}_./:+=（）《》〈〉【】「」『』、，。：；！？·“”‘’-]|(?<=[^\s"'])—|(?<=[\p{L}\p{N}])~(?=\d))+`
const WORD = String.raw`(?:"[^"]*"|'[^']*'|${PLAIN})`
const WORDS = new RegExp(WORD, "gu")
const LINE = new RegExp(`^${WORD}(?: +${WORD})*$`, "u")
const SYNTAX = /[\p{Cc};&|<>`$\\(){}]/u
/** PowerShell treats these characters as quotes. */
const CURLY_QUOTES = /[“”„‘’‚‛]/

/**
 * Python isn't allowed "-v", which doesn't print the version but starts the interpreter, and may load files from the
 * folder.
 */
const VERSION_OPTIONS = /^(bun|node|npm|git) (--version|-v)$|^python3? (--version|-V)$/
const LISTERS = "ls dir get-childitem".split(" ")
const READERS = "cat head tail wc stat get-content get-item test-path".split(" ")

export function approvalTerminal(command: string): ReadOnlyCommand | undefined {
  const line = command.trim()
  if (line.length > MAX_LENGTH || SYNTAX.test(line) || !LINE.test(line)) return undefined
  const words = line.match(WORDS)!
  if (isPowerShell() && (CURLY_QUOTES.test(line) || words.some(isSplitByPowerShell))) return undefined
  const argv = words.map((word) => word.replace(/^(["'])(.*)\1$/, "$2"))
  if (argv.length > MAX_WORDS) return undefined
  const [name = "", ...args] = argv
  const read = parseArguments(name.toLowerCase(), args)
  return read?.paths.every(isLiteral) ? { argv, ...read } : undefined
}

/**
 * Older versions of PowerShell end an argument at a double quote inside single quotes, so further options could follow.
 * For cmd.exe, single quotes have no meaning at all.
 */
const isSplitByPowerShell = (word: string) => /^'.*["\s]/.test(word)

const isPowerShell = () => process.platform === "win32" || /pwsh/i.test(process.env["SHELL"] ?? "")

/** Returns false for patterns, because some programs expand them even inside quotes. */
const isLiteral = (path: string) => path !== "" && !/[*?[\]~]/.test(path)

type ParsedArguments = Omit<ReadOnlyCommand, "argv">

function parseArguments(name: string, args: string[]): ParsedArguments | undefined {
  if (name === "pwd" || name === "get-location") return args.length === 0 ? orCurrentFolder([]) : undefined
  if (VERSION_OPTIONS.test([name, ...args].join(" "))) return orCurrentFolder([])
  if (LISTERS.includes(name)) return parseLs(args)
  if (READERS.includes(name)) return parseCat(name, args)
  if (name === "rg" || name === "grep") return parseGrep(name, args)
  if (name === "find") return parseFind(args)
  return name === "git" ? parseGit(args) : undefined
}

const orCurrentFolder = (paths: readonly string[]): ParsedArguments => ({ paths: paths.length > 0 ? paths : ["."] })

function parseLs(args: string[]) {
  const words = operands(args, /^(-[laAhFdrtS1]+|--all|--almost-all|--directory|-Path|-LiteralPath|-Force)$/)
  return words && orCurrentFolder(words)
}

function parseCat(name: string, args: string[]) {
  const countOptions = { head: /^-[nc]$/, tail: /^-[nc]$/, "get-content": /^-(TotalCount|Tail)$/ }[name]
  const paths = operands(args, /^(-[nclwmqv]+|-\d+|-Path|-LiteralPath|-TotalCount|-Tail)$/, countOptions)
  return paths && paths.length > 0 ? { paths } : undefined
}

function parseGrep(name: "rg" | "grep", args: string[]) {
  // For rg, "-E" sets the encoding and takes the next word as its value.
  const short = name === "rg" ? /^(-[nilcwFS]|--files)$/ : /^-[nilcwFE]$/
  const words = operands(args, new RegExp(`${short.source}|^--(line-number|ignore-case|fixed-strings)$`))
  if (!words) return undefined
  if (splitAtDoubleDash(args).before.includes("--files")) return orCurrentFolder(words)
  const [pattern, ...paths] = words
  if (pattern === undefined || (name === "grep" && paths.length === 0)) return undefined
  return { ...orCurrentFolder(paths), searches: name === "rg" }
}

function parseFind(args: string[]) {
  const isTest = (arg: string | undefined) => /^-(i?name|type|maxdepth|mindepth)$/.test(arg ?? "")
  const isUnknown = (arg: string, index: number) => arg.startsWith("-") && (!isTest(arg) || isTest(args[index - 1]))
  if (args.some(isUnknown) || isTest(args.at(-1))) return undefined
  return orCurrentFolder(args.filter((arg, index) => !isTest(arg) && !isTest(args[index - 1])))
}

/**
 * Returns the arguments without options and without the numbers that follow `countOptions`. Returns undefined if
 * there is an unknown option.
 */
function operands(args: readonly string[], knownOptions: RegExp, countOptions?: RegExp) {
  const { before, after } = splitAtDoubleDash(args)
  const isCount = (arg: string, index: number) => /^\d+$/.test(arg) && countOptions?.test(before[index - 1] ?? "")
  if (!before.every((arg) => !arg.startsWith("-") || knownOptions.test(arg))) return undefined
  return [...before.filter((arg, index) => !arg.startsWith("-") && !isCount(arg, index)), ...after]
}

/** Splits the arguments at "--", after which there are no options. */
function splitAtDoubleDash(args: readonly string[]) {
  const end = args.indexOf("--")
  return end < 0 ? { before: args, after: [] } : { before: args.slice(0, end), after: args.slice(end + 1) }
}

const COUNT = /^-n?[1-9]\d?$/
const GIT_FORMAT_OPTIONS =
  /^(--stat|--numstat|--name-only|--name-status|--oneline|--(no-)?decorate|--no-ext-diff|--no-textconv|--patch|-p|-U0|--color=never)$/

const GIT_OPTIONS: Record<GitCommand["action"], RegExp> = {
  status: /^--(short|porcelain|branch)$/,
  branch: /^(--show-current|--list|-a|-r|-v|-vv)$/,
  diff: new RegExp(`${GIT_FORMAT_OPTIONS.source}|^--(cached|staged)$`),
  log: new RegExp(`${GIT_FORMAT_OPTIONS.source}|${COUNT.source}`),
  show: GIT_FORMAT_OPTIONS
}

function parseGit([action, ...args]: string[]): ParsedArguments | undefined {
  if (!isGitAction(action)) return undefined
  const { before, after: paths } = splitAtDoubleDash(args)
  const revisions = operands(before, GIT_OPTIONS[action])
  if (!revisions) return undefined
  // "git branch name" would create a branch, and "git diff name" may mean a file or a revision.
  if (action !== "log" && action !== "show" && revisions.length > 0) return undefined
  const isPatch = before.some((arg) => /^(-p|--patch|-U0)$/.test(arg))
  // The patches of the whole history are too much to check.
  if (action === "log" && isPatch && !args.includes("--")) return undefined
  const printsContents = action === "diff" || action === "show" || isPatch
  const selection = before.filter((arg) => !GIT_FORMAT_OPTIONS.test(arg))
  return { ...orCurrentFolder(paths), git: { action, selection, paths, printsContents } }
}

const isGitAction = (action: string | undefined): action is GitCommand["action"] =>
  action !== undefined && Object.hasOwn(GIT_OPTIONS, action)

// Finds the commands that other commands run, such as `sudo`, `find -exec` and `bash -c`. Rules apply to them too.

import {
  bareName,
  grammarOf,
  nameOf,
  type ShellCommand,
  type ShellGrammar,
  type ShellWord,
  statement
} from "#server/tool/shell/command.ts"

interface WrappedCommands {
  readonly commands: readonly ShellCommand[]
  /** Code that a shell will run. */
  readonly lines: readonly ShellCode[]
  /** Whether the current shell runs the code, as with `eval`. */
  readonly inSameShell: boolean
}

interface ShellCode {
  readonly code: string
  /** Defaults to that of the line itself. */
  readonly grammar?: ShellGrammar
}

export function unwrapCommand({ words, input, hasSlashOptions: isInCmd = false }: ShellCommand): WrappedCommands {
  const name = bareName(words[0]?.value ?? "").toLowerCase()
  const args = words.slice(1)
  const line = name === "cmd" ? cmdLineOf(args, isInCmd) : lineOf(name, args, input)
  return {
    commands: [...argumentsOf(name, args, isInCmd), ...execArguments(name, args)].flatMap(commandOf),
    lines: line === undefined ? [] : [line],
    inSameShell: evaluators.has(name)
  }
}

function commandOf(words: readonly ShellWord[]): readonly ShellCommand[] {
  const [program, ...args] = words
  if (program === undefined) return []
  return [{ ...statement([nameOf(program), ...args.map(({ text }) => text)].join(" ")), words }]
}

const evaluators = new Set(["eval", "iex", "invoke-expression"])

/** Programs that run their arguments, with their options that take a value and the number of arguments of their own. */
const runners: Readonly<Record<string, { readonly values?: string; readonly ownArguments?: number }>> = {
  arch: {},
  builtin: {},
  busybox: {},
  caffeinate: { values: "-t -w" },
  call: {},
  command: {},
  coproc: {},
  doas: { values: "-C -u" },
  env: { values: "-C -u --chdir --unset" },
  exec: { values: "-a" },
  ionice: { values: "-c -n --class --classdata" },
  nice: { values: "-n --adjustment" },
  nocorrect: {},
  noglob: {},
  nohup: {},
  setsid: {},
  "start-process": {},
  stdbuf: { values: "-e -i -o --error --input --output" },
  sudo: { values: "-C -D -g -h -p -r -t -T -u -U --chdir --group --host --prompt --user" },
  time: { values: "-f -o" },
  timeout: { values: "-k -s --kill-after --signal", ownArguments: 1 },
  winpty: {},
  wsl: { values: "-d -u --cd --distribution --user" },
  xargs: { values: "-a -d -E -I -L -n -P -s --arg-file --delimiter --max-args --max-chars --max-lines --max-procs" }
}

function argumentsOf(name: string, args: readonly ShellWord[], isInCmd: boolean) {
  if (name === "start") {
    // A quoted first argument is the title of the window.
    const named = isInCmd && args[0]?.text.startsWith('"') ? args.slice(1) : args
    const first = named.findIndex(({ value }) => value !== "" && !value.startsWith("/"))
    return first < 0 ? [] : [named.slice(first)]
  }
  const runner = Object.hasOwn(runners, name) ? runners[name] : undefined
  if (runner === undefined) return []
  const withValue = runner.values?.split(" ") ?? []
  let at = 0
  while (args[at] !== undefined && /^-|^\w+=/.test(args[at]!.value)) at += withValue.includes(args[at]!.value) ? 2 : 1
  return [args.slice(at + (runner.ownArguments ?? 0))]
}

/** `find` runs the words between "-exec" and ";" or "+". PowerShell's `%` can call a method of each item. */
function execArguments(name: string, args: readonly ShellWord[]) {
  if (/^(%|foreach(-object)?)$/.test(name)) {
    const method = args.slice(/^-m/i.test(args[0]?.value ?? "") ? 1 : 0)
    return method.length > 0 && /^\w/.test(method[0]!.value) ? [method] : []
  }
  if (name !== "find") return []
  return args.flatMap(({ value }, index) => {
    if (!/^-(exec|ok)(dir)?$/.test(value)) return []
    const rest = args.slice(index + 1)
    const end = rest.findIndex((word) => word.value === ";" || word.value === "+")
    return [end < 0 ? rest : rest.slice(0, end)]
  })
}

const codeOf = (words: readonly ShellWord[]) => words.map(({ code }) => code).join(" ")

function lineOf(name: string, args: readonly ShellWord[], input: string | undefined): ShellCode | undefined {
  if (evaluators.has(name)) return { code: codeOf(args) }
  if (name === "trap") return { code: codeOf(args.slice(0, 1)) }
  if (name === "env") {
    const at = args.findIndex(({ value }) => splitOption.test(value))
    return at < 0 ? undefined : { code: codeOf(args.slice(at)).replace(splitOption, ""), grammar: "bash" }
  }
  if (name === "pwsh" || name === "powershell") {
    const code = powershellCodeOf(args)
    return { code: (code === "" || code === "-") && input !== undefined ? input : code, grammar: "powershell" }
  }
  if (!/^((b|d)?a|z|k|fi)?sh$/.test(name)) return undefined
  const grammar = grammarOf(name)
  const at = args.findIndex(({ value }) => /^-\w*c\w*$/.test(value))
  if (at >= 0) {
    const rest = args.slice(at + 1)
    const line = rest[countOptions(rest, /^([-+]\w*[oO]|--(rcfile|init-file))$/)]
    return { code: line?.code ?? "", grammar }
  }
  return input !== undefined && args.every(({ value }) => value.startsWith("-")) ? { code: input, grammar } : undefined
}

const splitOption = /^(-\w*S|--split-string=?)/

/** Counts the options, with their values, at the beginning of the arguments. */
function countOptions(args: readonly ShellWord[], withValue: RegExp) {
  let at = 0
  while (/^[-+/]/.test(args[at]?.value ?? "")) at += withValue.test(args[at]!.value) ? 2 : 1
  return at
}

/** PowerShell accepts abbreviated options. The words after them are code. */
function powershellCodeOf(args: readonly ShellWord[]): string {
  const at = args.findIndex(({ value }) => /^[-/]+(c(o(m.*)?)?|cwa|e(c|nc?.*)?)$/i.test(value))
  const first = countOptions(args, /^[-/]+(ep|ex|v|w|o|inp|conf|set|cus|ps)/i)
  if (at < 0 || at > first) return codeOf(args.slice(first))
  const code = codeOf(args.slice(at + 1))
  return /^[-/]+e/i.test(args[at]!.value) ? Buffer.from(code, "base64").toString("utf16le") : code
}

/** The code after "/c", "/k" or "/r". In Git Bash, "/c" would be a drive, so users write "//c" there. */
function cmdLineOf(args: readonly ShellWord[], isInCmd: boolean): ShellCode | undefined {
  const line = args.map(({ text, code }) => (isInCmd ? text : code)).join(" ")
  const code = /^(?:\/\/?(?![ckr])\w(?::\w+)?\s*)*\/\/?[ckr]\s*(.*)$/is.exec(line)?.[1]
  // cmd.exe removes quotes around the whole code.
  return code === undefined ? undefined : { code: code.replace(/^"(.*)"$/s, "$1"), grammar: "cmd" }
}

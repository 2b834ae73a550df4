// Some commands run others, which the rules must see too.

import { bareName, nameOf, type ShellCommand, type ShellWord, statement } from "#server/tool/shell/command.ts"
import { type ShellGrammar } from "#server/tool/shell/grammar.ts"

interface WrappedCommands {
  readonly commands: ReadonlyArray<ShellCommand>
  /** Code that a shell will read. */
  readonly lines: ReadonlyArray<ShellCode>
  /** That shell is the one of the line itself. */
  readonly inSameShell: boolean
}

interface ShellCode {
  readonly code: string
  /** That of the line itself, unless another is named. */
  readonly grammar?: ShellGrammar
}

export const unwrap = ({ words, input }: ShellCommand): WrappedCommands => {
  const name = bareName(words[0]?.value ?? "").toLowerCase()
  const args = words.slice(1)
  const line = lineOf(name, args, input)
  return {
    commands: [...argumentsOf(name, args), ...found(name, args)].flatMap(commandOf),
    lines: line === undefined ? [] : [line],
    inSameShell: evaluators.has(name)
  }
}

const commandOf = (words: ReadonlyArray<ShellWord>): ReadonlyArray<ShellCommand> => {
  const [program, ...args] = words
  if (program === undefined) return []
  return [{ ...statement([nameOf(program), ...args.map(({ text }) => text)].join(" ")), words }]
}

const evaluators = new Set(["eval", "iex", "invoke-expression"])

/** Programs that run their arguments: their options with a value, and how many arguments are their own. */
const runners: Readonly<Record<string, { readonly values?: string; readonly own?: number }>> = {
  builtin: {},
  call: {},
  command: {},
  coproc: {},
  doas: { values: "-C -u" },
  env: { values: "-C -u" },
  exec: { values: "-a" },
  ionice: { values: "-c -n" },
  nice: { values: "-n" },
  nohup: {},
  setsid: {},
  stdbuf: { values: "-e -i -o" },
  sudo: { values: "-C -D -g -h -p -r -t -T -u -U" },
  time: { values: "-f -o" },
  timeout: { values: "-k -s", own: 1 },
  xargs: { values: "-a -d -E -I -L -n -P -s" }
}

const argumentsOf = (name: string, args: ReadonlyArray<ShellWord>) => {
  // A first text in quotes is the title of the window.
  if (name === "start") return [args.slice(args.findIndex(({ text }) => !/^["/]/.test(text)))]
  const runner = Object.hasOwn(runners, name) ? runners[name] : undefined
  if (runner === undefined) return []
  const withValue = runner.values?.split(" ") ?? []
  let at = 0
  while (args[at] !== undefined && /^-|^\w+=/.test(args[at]!.value)) at += withValue.includes(args[at]!.value) ? 2 : 1
  return [args.slice(at + (runner.own ?? 0))]
}

/** `find` runs what stands between "-exec" and ";" or "+". */
const found = (name: string, args: ReadonlyArray<ShellWord>) => {
  if (name !== "find") return []
  return args.flatMap(({ value }, index) => {
    if (!/^-(exec|ok)(dir)?$/.test(value)) return []
    const rest = args.slice(index + 1)
    const end = rest.findIndex((word) => word.value === ";" || word.value === "+")
    return [end < 0 ? rest : rest.slice(0, end)]
  })
}

const lineOf = (name: string, args: ReadonlyArray<ShellWord>, input: string | undefined): ShellCode | undefined => {
  const after = (option: RegExp) => {
    const at = args.findIndex(({ value }) => option.test(value))
    return at < 0 ? [] : args.slice(at + 1).map(({ code }) => code)
  }
  const all = (codes: ReadonlyArray<string>, grammar?: ShellGrammar) =>
    codes.length === 0 ? undefined : { code: codes.join(" "), ...(grammar && { grammar }) }

  if (evaluators.has(name)) return all(args.map(({ code }) => code))
  if (name === "trap") return all(args.slice(0, 1).map(({ code }) => code))
  // Git Bash would take "/c" for a drive, so people write "//c" there.
  if (name === "cmd") return all(after(/^\/\/?[ck]$/i), "cmd")
  if (name === "pwsh" || name === "powershell") return all(after(/^[-/]c(ommand)?$/i), "powershell")
  if (!/^(ba|da|z|k|fi)?sh$/.test(name)) return undefined
  const given = after(/^-\w*c$/).slice(0, 1)
  if (given.length > 0) return all(given, "bash")
  return input !== undefined && args.every(({ value }) => value.startsWith("-")) ? all([input], "bash") : undefined
}

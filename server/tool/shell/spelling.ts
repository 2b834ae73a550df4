// Finds the other ways to write a command, so that a rule that restricts it holds for all of them: "git -C folder push",
// "git  push" and 'git "push"' are a push too.

import { Effect } from "effect"
import type { PermissionRule, PermissionRuleset } from "#common/records/permission.ts"
import { rulesFor } from "#server/config/permission/rule.ts"
import { Wildcard } from "#server/config/permission/wildcard.ts"
import { gitValue } from "#server/project/git/run.ts"
import { bareName, type ShellCommand, type ShellWord, unknownText } from "#server/tool/shell/command.ts"
import { findGitCall } from "#server/tool/shell/git.ts"
import { parse } from "#server/tool/shell/parser.ts"
import { type CommandPattern, patternsOf } from "#server/tool/shell/pattern.ts"

/**
 * Returns the patterns of a command, and its other spellings where a rule restricts these further. "Always" isn't offered
 * for them: whoever lets "git -C ../other push" pass doesn't mean "git push".
 */
export function patternsUnder(
  rules: PermissionRuleset,
  command: ShellCommand,
  aliased: readonly string[] = []
): readonly CommandPattern[] {
  const written = patternsOf(command)
  const commandRules = rulesFor("bash", rules)
  const isAsWritten = (rule: PermissionRule) => written.some(({ pattern }) => Wildcard.match(pattern, rule.pattern))
  const isRestricted = (text: string) => {
    const restricts = (rule: PermissionRule) => rule.action !== "allow" && Wildcard.match(text, rule.pattern)
    const rule = commandRules.findLast((one) => isAsWritten(one) || restricts(one))
    return rule !== undefined && !isAsWritten(rule)
  }
  const others = [...spellingsOf(command, commandRules), ...aliased].filter(isRestricted)
  return [...written, ...others.map((pattern) => ({ pattern, always: undefined }))]
}

/** Without quotes, the program's folder, and the options before the first other argument. */
function spellingsOf(command: ShellCommand, rules: PermissionRuleset): readonly string[] {
  const call = findGitCall({ words: command.words })
  // In "git $x", it could be any.
  if (call?.command?.includes(unknownText)) return rules.map(({ pattern }) => pattern).filter(isAboutGit)
  if (call) return [["git", ...call.args.map(plainText)].join(" ")]
  const [program, ...args] = command.words
  if (program === undefined || command.isGuess) return []
  const name = bareName(program.value).toLowerCase()
  const isOption = (index: number) => args[index]?.value.startsWith("-") ?? false
  // What follows an option may be its value.
  const first = args.findIndex((_, index) => !isOption(index) && !isOption(index - 1))
  const last = first < 0 ? args.length - 1 : first
  const rests = args.slice(0, last + 1).map((_, start) => args.slice(start))
  return (args.length === 0 ? [[]] : rests).map((rest) => [name, ...rest.map(plainText)].join(" "))
}

const isAboutGit = (pattern: string) => /^git [^*?]/.test(pattern)

/** A text in quotes isn't taken for several arguments. */
const plainText = ({ text, value }: ShellWord) => (value.includes(unknownText) || /\s|^$/.test(value) ? text : value)

/** Returns the commands that a git alias stands for, if a rule could restrict them. */
export async function findAliased(
  command: ShellCommand,
  { rules, directory, env }: { rules: PermissionRuleset; directory: string; env: NodeJS.ProcessEnv }
): Promise<readonly string[]> {
  const { command: name = "", args = [], settings = [] } = findGitCall({ words: command.words }) ?? {}
  const isRestricted = rulesFor("bash", rules).some(({ pattern, action }) => action !== "allow" && pattern !== "*")
  if (!isRestricted || !/^[\w-]+$/.test(name)) return []
  const setting = `alias.${name}`.toLowerCase()
  const own = settings.findLast((one) => one.toLowerCase().startsWith(`${setting}=`))?.slice(setting.length + 1)
  const meaning = own ?? (await Effect.runPromise(gitValue(["config", setting], { cwd: directory })).catch(() => ""))
  if (!meaning) return []
  const rest = args.slice(1).map(({ text }) => text)
  const line = [meaning.startsWith("!") ? meaning.slice(1) : `git ${meaning}`, ...rest].join(" ")
  const steps = await parse(line, "bash", env)
  return steps
    .flatMap((step) => (typeof step === "string" ? [] : patternsUnder(rules, step)))
    .map(({ pattern }) => pattern)
}

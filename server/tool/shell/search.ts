// Finds out which files a recursive `grep` opens, and what it would print of a text.

import { Shell } from "#server/project/shell/shell.ts"
import { Process } from "#server/runtime/process/process.ts"
import type { ShellCommand } from "#server/tool/shell/command.ts"

/**
 * Returns a test for the names of files that a command opens in a folder. With "--include=*.tex", `grep` opens no others.
 * Any other pattern counts for all files: the shell could replace it by the name of a file that is a pattern too.
 */
export function openedNames({ words }: ShellCommand) {
  const patterns = words.flatMap(({ value }) => /^--include=(.*)$/s.exec(value)?.[1] ?? [])
  const endings = patterns.map((pattern) => /^\*(\.\w+)$/.exec(pattern)?.[1] ?? "")
  return (name: string) => endings.length === 0 || endings.some((ending) => name.endsWith(ending))
}

/**
 * Returns the lines of a text in which a harmless search finds something, with those around them that it would print. This
 * runs `grep` itself, since each kind of pattern has its own rules.
 */
export async function searchText(
  { words }: ShellCommand,
  text: string,
  { shell, env }: { readonly shell: string; readonly env: NodeJS.ProcessEnv }
) {
  const args = words.slice(1)
  const pattern = args.find(({ value }) => !value.startsWith("-"))
  if (words[0]?.value !== "grep" || pattern === undefined) return ""
  // Without those that print only names, numbers or parts of lines.
  const options = args.flatMap(({ value }) =>
    /^-\w/.test(value) ? `-h${value.slice(1).replace(/[cLloqr]/g, "")}` : []
  )
  // Finding nothing is no failure.
  const line = `grep ${[...options, pattern.text].join(" ")} || :`
  return (await Process.text([shell, ...Shell.plainArgs(shell, line)], { env, input: Buffer.from(text) })).text
}

// Finds the commands in the syntax tree of a PowerShell line, and the separators that the grammar misses.

import type { Node } from "web-tree-sitter"
import { Path } from "#server/runtime/global.ts"
import { variableOf } from "#server/runtime/process/environment.ts"
import { nameOf, type ShellStep, type ShellWord, unknownText } from "#server/tool/shell/command.ts"

export function readPowerShell(root: Node, env: NodeJS.ProcessEnv): readonly ShellStep[] {
  const steps: ShellStep[] = []
  const toWord = ({ text }: Node) => wordOf(text.trim(), env)

  const read = (node: Node) => {
    if (node.type === "command") {
      const parts = node.namedChildren.flatMap((part) =>
        part.type === "command_elements" ? part.namedChildren : [part]
      )
      const words = parts.filter(({ type }) => !nonWordNodes.has(type))
      addCommand(node, words, parts)
    } else if (node.type === "redirections") addCommand(node, [], node.namedChildren)
    node.namedChildren.forEach(read)
  }

  const addCommand = (node: Node, words: readonly Node[], parts: readonly Node[]) => {
    const [name] = words
    const text =
      name === undefined ? node.text : nameOf(toWord(name)) + node.text.slice(name.endIndex - node.startIndex)
    steps.push({
      prefix: "",
      text: text.trim(),
      words: withFullMove(words.map(toWord)),
      ignoresCase: true,
      isPiped: hasPipedInput(node),
      files: parts
        .filter(({ type }) => type === "redirection")
        .flatMap((redirect) => redirect.descendantsOfType("redirected_file_name"))
        .map(toWord)
        .filter(({ value }) => value.toLowerCase() !== "$null"),
      guardsNext: node.parent?.nextSibling?.text === "&&"
    })
  }

  read(root)
  return steps
}

/** Whether the line has only commands. Expressions can have effects too: "'a.tex' -as 'IO.StreamWriter'" empties a file. */
export const hasOnlyCommands = ({ type, isNamed, children }: Node): boolean =>
  type === "command" ||
  !isNamed ||
  (/^(program|statement_list|pipeline(_chain(_tail)?)?|empty_statement)$/.test(type) && children.every(hasOnlyCommands))

const hasPipedInput = (node: Node): boolean =>
  node.parent !== null &&
  ((node.parent.type === "pipeline_chain" && node.previousNamedSibling !== null) || hasPipedInput(node.parent))

/** Replaces "cd..", "C:" and "sl" by "cd" with its folder. "cd\..\a.ps1" is the path of a program. */
function withFullMove(words: readonly ShellWord[]): readonly ShellWord[] {
  const [, alias, target = ""] = /^(sl$|cd(?=(?:\.\.|[\\~])$)|(?=[a-z]:$))(.*)$/i.exec(words[0]?.value ?? "") ?? []
  if (alias === undefined) return words
  const name = { text: "cd", value: "cd", code: "cd" }
  const folder = target === "~" ? Path.home : target.replace(/:$/, ":\\")
  return [name, ...(target === "" ? [] : [{ text: target, value: folder, code: target }]), ...words.slice(1)]
}

const nonWordNodes = new Set(["command_invokation_operator", "command_argument_sep", "redirection"])

export function wordOf(plain: string, env: NodeJS.ProcessEnv): ShellWord {
  if (/^[({[@]/.test(plain)) return { text: plain, value: unknownText, code: plain }
  const verbatim = /^['‘-‛]((?:[^'‘-‛]|['‘-‛]{2})*)['‘-‛]$/.exec(plain)?.[1]?.replace(/(['‘-‛])./g, "$1")
  const code = verbatim ?? unquote(plain)
  const value = withoutProvider(verbatim ?? expandVariables(code, env))
  // Drives with longer names hold no files, but variables and keys: "env:".
  return { text: plain, value: /^[\w.-]{2,}:/.test(value) ? unknownText : value, code }
}

/** Removes all quotes, also those within a word, and resolves escapes. */
const unquote = (text: string) =>
  text.replace(/`(u\{([\da-f]+)\}|[^])|["'‘-„]/gi, (_, escaped: string = "", code?: string) =>
    code === undefined ? (/^[nr]$/.test(escaped) ? "\n" : escaped) : String.fromCodePoint(Number.parseInt(code, 16))
  )

/** Removes the provider from a path: "FileSystem::C:\a". */
const withoutProvider = (text: string) => text.replace(/(?<=^|,)([\w.]+\\)?FileSystem::/gi, "")

const expandVariables = (text: string, env: NodeJS.ProcessEnv) =>
  text
    .replace(
      /\$\{env:([^}]*)\}|\$env:(\w+)/gi,
      (_, braced?: string, plain?: string) => variableOf(env, braced ?? plain) ?? ""
    )
    .replace(/\$(HOME|\{HOME\})(?=$|[/\\])/gi, () => Path.home)
    .replace(/\$(PWD|\{PWD\})(?=$|[/\\])/gi, ".")
    .replace(/^~(?=$|[/\\])/, () => Path.home)
    .replace(/\$(?!(null|true|false)\b).*/is, unknownText)

/** Puts spaces around redirections. Without them, the grammar takes "a>b" and "2>b" for words. */
export const spaceRedirections = (line: string) =>
  line.replace(/(['"])[^]*?\1|(?<!\s|(?:^|\s)[\d*]|>)(?=>)|(?<=>)(?![\s>&])/g, (quoted) => quoted || " ")

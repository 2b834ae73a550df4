// Finds the commands of a PowerShell line in its syntax tree.

import type { Node } from "web-tree-sitter"
import { Path } from "#server/runtime/global.ts"
import { nameOf, type ShellStep, type ShellWord, unknown, vague } from "#server/tool/shell/command.ts"

export function readPowerShell(root: Node): readonly ShellStep[] {
  const steps: ShellStep[] = []

  const read = (node: Node) => {
    if (node.type === "command") {
      const parts = node.namedChildren.flatMap((part) =>
        part.type === "command_elements" ? part.namedChildren : [part]
      )
      const words = parts.filter(({ type }) => !notWords.has(type))
      add(node, words, parts)
    } else if (
      plainForms[node.type]?.test(node.text) === false ||
      /^(invokation_expression|redirections)$/.test(node.type)
    ) {
      add(node, [], node.namedChildren)
    }
    const effect = effectOf(node)
    if (effect !== undefined) steps.push(vague(effect))
    node.namedChildren.forEach(read)
  }

  const add = (node: Node, words: readonly Node[], parts: readonly Node[]) => {
    const [name] = words
    const text = name === undefined ? node.text : nameOf(word(name)) + node.text.slice(name.endIndex - node.startIndex)
    steps.push({
      prefix: "",
      isVague: name === undefined && /\$(?!env:\w+\s*=)/i.test(node.text),
      text: text.trim(),
      words: withFullMove(words.map(word)),
      ignoresCase: true,
      files: parts
        .filter(({ type }) => type === "redirection")
        .flatMap((redirect) => redirect.descendantsOfType("redirected_file_name"))
        .map(word),
      guards: node.parent?.nextSibling?.text === "&&"
    })
  }

  read(root)
  return steps
}

/** "cd..", "C:" and "sl" are other names for a change of directory. */
function withFullMove(words: readonly ShellWord[]): readonly ShellWord[] {
  const [, alias, target = ""] = /^(sl$|cd(?=[.\\~])|(?=[a-z]:$))(.*)$/i.exec(words[0]?.value ?? "") ?? []
  if (alias === undefined) return words
  const name = { text: "cd", value: "cd", code: "cd" }
  const folder = target === "~" ? Path.home : target.replace(/:$/, ":\\")
  return [name, ...(target === "" ? [] : [{ text: target, value: folder, code: target }]), ...words.slice(1)]
}

const notWords = new Set(["command_invokation_operator", "command_argument_sep", "redirection"])

const types =
  /(array|bool|byte|char|datetime|decimal|double|float|guid|hashtable|long|object|ordered|ps(custom)?object|regex|s?byte|short|single|string|switch|timespan|u?int\d*|uri|version|void|xml)/
const plainVariable = /\$((global|local|private|script):)?(?!ps|pwd)\w+(\[[^\]]*\])*/
const counter = new RegExp(`^\\W*${plainVariable.source}\\W*$`, "i")

/**
 * What acts without being a command. Variables are also files, aliases, functions and the environment: "${a.tex} = 1";
 * and a text that becomes something else may open a file: "[IO.StreamWriter]'a.tex'".
 */
const plainForms: Readonly<Record<string, RegExp>> = {
  assignment_expression: new RegExp(
    `^(\\[[^\\]]*(\\[\\])?\\]\\s*)?${plainVariable.source}(\\s*,\\s*${plainVariable.source})*\\s*[-+*/%]?=`,
    "i"
  ),
  attribute: new RegExp(`^\\[(${types.source}(\\[\\])?\\]|alias|cmdletbinding|outputtype|parameter|validate)`, "i"),
  cast_expression: new RegExp(`^\\[(system\\.)?${types.source}(\\[\\])?\\]`, "i"),
  foreach_statement: new RegExp(`^foreach\\s*\\(\\s*${plainVariable.source}\\s`, "i"),
  post_decrement_expression: counter,
  post_increment_expression: counter,
  pre_decrement_expression: counter,
  pre_increment_expression: counter,
  variable: /^[$@](\{?((env|global|local|private|script|using|workflow):)?[^:]*|\W)$/i
}

/** The same amid the arguments of a command, where the grammar knows no such thing. */
function effectOf(node: Node) {
  const { type, text, parent } = node
  if (type === "argument_list" && parent?.type === "command_elements")
    return `${node.previousSibling?.text.trim()}${text}`
  if (type === "comparison_operator" && /^-as$/i.test(text)) return parent?.text
  if (type !== "command_parameter" || !/^-\w+v/i.test(text)) return undefined
  // The value of "-OutVariable" may name a file too.
  const value = node.nextSibling?.nextSibling?.text ?? ""
  return value.includes(":") ? `${text} ${value}` : undefined
}

/** What the above looks like in a line that the grammar does not understand. */
export const mayAct = /(\.|::)[^\s.;|&()]*\(|\[[\w.[\]]+\]\s*['"‘-„$@(]|-as\b|[$@]\{?(?!env:)\w+:|\.\w+\s*[-+*/%]?=/i

const word = ({ text }: Node) => wordOf(text.trim())

export function wordOf(plain: string): ShellWord {
  if (/^[({[@]/.test(plain)) return { text: plain, value: unknown, code: plain }
  const verbatim = /^['‘-‛]((?:[^'‘-‛]|['‘-‛]{2})*)['‘-‛]$/.exec(plain)?.[1]?.replace(/(['‘-‛])./g, "$1")
  const code = verbatim ?? unquoted(plain)
  return { text: plain, value: provider(verbatim ?? expand(code)), code }
}

/** Quotes within a word are left out as well. */
const unquoted = (text: string) =>
  text.replace(/`(u\{([\da-f]+)\}|[^])|["'‘-„]/gi, (_, escaped: string = "", code?: string) =>
    code === undefined ? (/^[nr]$/.test(escaped) ? "\n" : escaped) : String.fromCodePoint(Number.parseInt(code, 16))
  )

/** A path may name its kind of store before it. */
const provider = (text: string) => text.replace(/(?<=^|,)([\w.]+\\)?FileSystem::/gi, "")

const expand = (text: string) =>
  text
    .replace(
      /\$\{env:([^}]*)\}|\$env:(\w+)/gi,
      (_, braced?: string, plain?: string) => process.env[braced ?? plain ?? ""] ?? ""
    )
    .replace(/\$(HOME|\{HOME\})(?=$|[/\\])/gi, () => Path.home)
    .replace(/\$(PWD|\{PWD\})(?=$|[/\\])/gi, ".")
    .replace(/^~(?=$|[/\\])/, () => Path.home)
    .replace(/\$.*/s, unknown)

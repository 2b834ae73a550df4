// Finds the commands of a PowerShell line in its syntax tree.

import type { Node } from "web-tree-sitter"
import { Path } from "#server/runtime/global.ts"
import { nameOf, type ShellStep, type ShellWord, unknown } from "#server/tool/shell/command.ts"

export const readPowerShell = (root: Node): ReadonlyArray<ShellStep> => {
  const steps: Array<ShellStep> = []

  const read = (node: Node) => {
    if (node.type === "command") {
      const parts = node.namedChildren.flatMap((part) =>
        part.type === "command_elements" ? part.namedChildren : [part]
      )
      const words = parts.filter(({ type }) => !notWords.has(type))
      add(node, words, parts)
    } else if (judgedAlone(node)) {
      add(node, [], node.namedChildren)
    }
    node.namedChildren.forEach(read)
  }

  const add = (node: Node, words: ReadonlyArray<Node>, parts: ReadonlyArray<Node>) => {
    const [name] = words
    const text = name === undefined ? node.text : nameOf(word(name)) + node.text.slice(name.endIndex - node.startIndex)
    steps.push({
      prefix: "",
      text: text.trim(),
      words: words.map(word),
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

const notWords = new Set(["command_invokation_operator", "command_argument_sep", "redirection"])

/** What acts without being a command: a method, a redirection, a change of the environment. */
const judgedAlone = ({ type, text }: Node) =>
  type === "invokation_expression" ||
  type === "redirections" ||
  (type === "assignment_expression" && /^\$env:/i.test(text))

const word = ({ text }: Node): ShellWord => {
  const plain = text.trim()
  const isVerbatim = plain.startsWith("'")
  const code = plain.replace(/^(['"])(.*)\1$/s, "$2")
  return { text: plain, value: provider(isVerbatim ? code : expand(code)), code }
}

/** A path may name its kind of store before it. */
const provider = (text: string) => text.replace(/^FileSystem::/i, "")

const expand = (text: string) =>
  text
    .replace(
      /\$\{env:([^}]*)\}|\$env:(\w+)/gi,
      (_, braced?: string, plain?: string) => process.env[braced ?? plain ?? ""] ?? ""
    )
    .replace(/\$HOME(?=$|[/\\])/gi, () => Path.home)
    .replace(/\$PWD(?=$|[/\\])/gi, ".")
    .replace(/^~(?=$|[/\\])/, () => Path.home)
    .replace(/\$.*/s, unknown)

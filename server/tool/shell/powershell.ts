// Finds the commands in the syntax tree of a PowerShell line, and the separators that the grammar misses.

import type { Node } from "web-tree-sitter"
import { Path } from "#server/runtime/global.ts"
import { nameOf, type ShellStep, type ShellWord, unknownText, vagueStatement } from "#server/tool/shell/command.ts"

export function readPowerShell(root: Node): readonly ShellStep[] {
  const steps: ShellStep[] = []

  const read = (node: Node) => {
    if (node.type === "command") {
      const parts = node.namedChildren.flatMap((part) =>
        part.type === "command_elements" ? part.namedChildren : [part]
      )
      const words = parts.filter(({ type }) => !nonWordNodes.has(type))
      addCommand(node, words, parts)
    } else if (
      harmlessForms[node.type]?.test(node.text) === false ||
      /^(invokation_expression|redirections)$/.test(node.type)
    ) {
      addCommand(node, [], node.namedChildren)
    }
    const effect = effectOf(node)
    if (effect !== undefined) steps.push(vagueStatement(effect))
    node.namedChildren.forEach(read)
  }

  const addCommand = (node: Node, words: readonly Node[], parts: readonly Node[]) => {
    const [name] = words
    const text =
      name === undefined ? node.text : nameOf(toWord(name)) + node.text.slice(name.endIndex - node.startIndex)
    steps.push({
      prefix: "",
      isVague: name === undefined && /\$(?!env:\w+\s*=)/i.test(node.text),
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

const harmlessTypes =
  /(array|bool|byte|char|datetime|decimal|double|float|guid|hashtable|long|object|ordered|ps(custom)?object|regex|s?byte|short|single|string|switch|timespan|u?int\d*|uri|version|void|xml)/
const plainVariable = /\$((global|local|private|script):)?(?!ps|pwd)\w+(\[[^\]]*\])*/
const counterExpression = new RegExp(`^\\W*${plainVariable.source}\\W*$`, "i")

/**
 * Expressions can have effects without a command: "${a.tex} = 1" writes a file, because variables also access files,
 * aliases, functions and the environment; "[IO.StreamWriter]'a.tex'" opens one. The forms matched here are harmless.
 */
const harmlessForms: Readonly<Record<string, RegExp>> = {
  assignment_expression: new RegExp(
    `^(\\[[^\\]]*(\\[\\])?\\]\\s*)?${plainVariable.source}(\\s*,\\s*${plainVariable.source})*\\s*[-+*/%]?=`,
    "i"
  ),
  attribute: new RegExp(
    `^\\[(${harmlessTypes.source}(\\[\\])?\\]|alias|cmdletbinding|outputtype|parameter|validate)`,
    "i"
  ),
  cast_expression: new RegExp(`^\\[(system\\.)?${harmlessTypes.source}(\\[\\])?\\]`, "i"),
  foreach_statement: new RegExp(`^foreach\\s*\\(\\s*${plainVariable.source}\\s`, "i"),
  post_decrement_expression: counterExpression,
  post_increment_expression: counterExpression,
  pre_decrement_expression: counterExpression,
  pre_increment_expression: counterExpression,
  variable: /^[$@](\{?((env|global|local|private|script|using|workflow):)?[^:]*|\W)$/i
}

/** Finds such expressions among the arguments of a command, where the grammar doesn't parse them. */
function effectOf(node: Node) {
  const { type, text, parent } = node
  if (type === "argument_list" && parent?.type === "command_elements")
    return `${node.previousSibling?.text.trim()}${text}`
  if (type === "comparison_operator" && /^-as$/i.test(text)) return parent?.text
  if (type !== "command_parameter" || !/^-\w+v/i.test(text)) return undefined
  // "-OutVariable" can write to a file too.
  const value = node.nextSibling?.nextSibling?.text ?? ""
  return value.includes(":") ? `${text} ${value}` : undefined
}

/** Matches expressions with effects in a line that could not be parsed. */
export const sideEffectPattern =
  /(\.|::)[^\s.;|&()]*\(|\[[\w.[\]]+\]\s*['"‘-„$@(]|-as\b|[$@]\{?(?!env:)\w+:|\.\w+\s*[-+*/%]?=/i

const toWord = ({ text }: Node) => wordOf(text.trim())

export function wordOf(plain: string): ShellWord {
  if (/^[({[@]/.test(plain)) return { text: plain, value: unknownText, code: plain }
  const verbatim = /^['‘-‛]((?:[^'‘-‛]|['‘-‛]{2})*)['‘-‛]$/.exec(plain)?.[1]?.replace(/(['‘-‛])./g, "$1")
  const code = verbatim ?? unquote(plain)
  return { text: plain, value: withoutProvider(verbatim ?? expandVariables(code)), code }
}

/** Removes all quotes, also those within a word, and resolves escapes. */
const unquote = (text: string) =>
  text.replace(/`(u\{([\da-f]+)\}|[^])|["'‘-„]/gi, (_, escaped: string = "", code?: string) =>
    code === undefined ? (/^[nr]$/.test(escaped) ? "\n" : escaped) : String.fromCodePoint(Number.parseInt(code, 16))
  )

/** Removes the provider from a path: "FileSystem::C:\a". */
const withoutProvider = (text: string) => text.replace(/(?<=^|,)([\w.]+\\)?FileSystem::/gi, "")

const expandVariables = (text: string) =>
  text
    .replace(
      /\$\{env:([^}]*)\}|\$env:(\w+)/gi,
      (_, braced?: string, plain?: string) => process.env[braced ?? plain ?? ""] ?? ""
    )
    .replace(/\$(HOME|\{HOME\})(?=$|[/\\])/gi, () => Path.home)
    .replace(/\$(PWD|\{PWD\})(?=$|[/\\])/gi, ".")
    .replace(/^~(?=$|[/\\])/, () => Path.home)
    .replace(/\$(?!(null|true|false)\b).*/is, unknownText)

/** Puts spaces around redirections. Without them, the grammar takes "a>b" and "2>b" for words. */
export function spaceRedirections(line: string) {
  const operators = new Set(operatorsOf(line))
  return line.replace(/>/g, (sign, at: number) => {
    if (!operators.has(at)) return sign
    const hasSpaceBefore = /(^|\s)[\d*]?$|>$/.test(line.slice(Math.max(at - 2, 0), at))
    const hasSpaceAfter = /[\s>&]/.test(line.charAt(at + 1))
    return `${hasSpaceBefore ? "" : " "}>${hasSpaceAfter ? "" : " "}`
  })
}

/** Whether the grammar has missed a separator, which could hide the command after it. */
export const hidesSeparator = (root: Node, line: string) =>
  operatorsOf(line).some((index) => {
    if (line[index] === ">") return false
    const { childCount, text, type } = root.descendantForIndex(index)!
    return childCount > 0 ? type.startsWith("command") : !/^([\s;|&(){}$@]*|[\d*]>&\d)$/.test(text)
  })

const singleQuote = "['‘’‚‛]"
const doubleQuote = '["“”„]'
const lineEnd = "(?:\\r\\n?|\\n)"

/**
 * The tokens of a line. PowerShell treats typographic quotes like plain ones. It doesn't run a line with an unclosed
 * quote or parenthesis.
 */
const tokenPattern = new RegExp(
  [
    // "--%" passes the rest of the line on unparsed.
    "[^\\S\\r\\n]--%[^\\r\\n]*",
    "`(?:\\r\\n|[^])",
    `(?<=^|[\\s;|&({,=])@${singleQuote}[^\\S\\r\\n]*${lineEnd}(?:(?:[^]*?${lineEnd})?${singleQuote}@|[^]*)`,
    `${singleQuote}(?:[^'‘’‚‛]|${singleQuote}{2})*${singleQuote}`,
    "\\$\\{(?:`[^]|[^}`])*\\}?",
    "<#(?:[^]*?#>|[^]*)",
    "(?<=^|[\\s;|&(){},])#[^\\r\\n]*",
    `@${doubleQuote}[^\\S\\r\\n]*(?=${lineEnd})`,
    "[^]"
  ].join("|"),
  "gy"
)
const textTokenPattern = new RegExp("`[^]|" + `${doubleQuote}{2}|\\$\\(|[^]`, "gy")
const hereStringTokenPattern = new RegExp("`[^]|" + `${lineEnd}${doubleQuote}@|\\$\\(|[^]`, "gy")

/** Returns the positions of all separators and redirections outside of strings. */
function operatorsOf(line: string): readonly number[] {
  const found: number[] = []
  /** The rules for the nested parentheses and strings around the current position. */
  const openPatterns = [tokenPattern]
  for (let at = 0; at < line.length;) {
    const rules = openPatterns.at(-1)!
    rules.lastIndex = at
    const [sign] = rules.exec(line)!
    if (rules === tokenPattern) {
      if (/^\s--%/.test(sign)) for (const { index } of sign.matchAll(/[;|&]/g)) found.push(at + index)
      else if (/^@["“”„]/.test(sign)) openPatterns.push(hereStringTokenPattern)
      else if (/^["“”„]/.test(sign)) openPatterns.push(textTokenPattern)
      else if (sign === "(") openPatterns.push(tokenPattern)
      else if (sign === ")" && openPatterns.length > 1) openPatterns.pop()
      if (/^[;|&(){}>\r\n]$/.test(sign) && line.slice(at, at + 2) !== "\r\n") found.push(at)
    } else if (sign === "$(") {
      openPatterns.push(tokenPattern)
      found.push(at + 1)
    } else if (rules === textTokenPattern ? /^["“”„]$/.test(sign) : /["“”„]@$/.test(sign)) openPatterns.pop()
    at += sign.length
  }
  return found
}

// Finds the commands in the syntax tree of a bash line.

import { dirname } from "node:path"
import type { Node } from "web-tree-sitter"
import { Path } from "#server/runtime/global.ts"
import {
  isDevice,
  nameOf,
  type ShellStep,
  type ShellWord,
  statement,
  unknownText,
  vagueStatement
} from "#server/tool/shell/command.ts"
import { isQuoted, matchOutsideStrings, partOf } from "#server/tool/shell/misread.ts"

export function readBash(root: Node, line: string, grammar: "bash" | "sh"): readonly ShellStep[] {
  const steps: ShellStep[] = []
  const variables = new Map([
    ["HOME", Path.home],
    ["PWD", "."]
  ])

  /** `redirects` are the redirections after the node that apply to it. */
  const read = (node: Node, redirects: readonly Node[] = []) => {
    const hasOwnFolder =
      subshellNodes.has(node.type) || node.parent?.type === "pipeline" || node.nextSibling?.type === "&"
    if (hasOwnFolder) steps.push("enter")
    readInside(node, redirects)
    if (hasOwnFolder) steps.push("leave")
  }

  const readInside = (node: Node, redirects: readonly Node[]) => {
    const body = node.type === "redirected_statement" ? node.childForFieldName("body") : null
    if (body !== null) return read(body, [...node.childrenForFieldName("redirect"), ...redirects])
    if (node.type === "list" || node.type === "pipeline") {
      // The grammar attaches the redirections of the last command to the whole list.
      const last = node.lastNamedChild?.id
      return node.namedChildren.forEach((child) => read(child, child.id === last ? redirects : []))
    }
    if (node.type === "command") {
      addCommand(node, [...node.childrenForFieldName("name"), ...node.childrenForFieldName("argument")], redirects)
    } else if (node.type === "declaration_command" || node.type === "unset_command") {
      addCommand(node, node.children, redirects)
    } else if (node.type === "variable_assignment" && node.parent?.type !== "command") {
      assignVariable(node)
    } else if (node.type === "for_statement") {
      setVariable(node.childForFieldName("variable")?.text ?? "", unknownText, node.text)
      addCommand(node, [], redirects)
    } else if (redirectableNodes.has(node.type) || redirects.length > 0) {
      addCommand(node, [], redirects)
    }
    const isWhole = /^(ansi_c_string|heredoc_redirect|variable_assignment)$/.test(node.type)
    steps.push(...codeIn(node, grammar).map(isWhole ? statement : vagueStatement))
    // Words, strings and the values of variables can contain commands too.
    for (const part of [...node.namedChildren, ...redirects]) if (!nodesWithoutCommands.has(part.type)) read(part)
  }

  const addCommand = (node: Node, words: readonly Node[], outerRedirects: readonly Node[]) => {
    const redirects = [...node.childrenForFieldName("redirect"), ...outerRedirects]
    const files = redirects.flatMap(redirectedFiles)
    const [name] = words
    if (name === undefined) {
      // Without a program, only the redirected files are judged.
      if (files.length > 0)
        steps.push({ ...statement(files.map(({ text }) => text).join(" ")), files: files.map(({ file }) => file) })
      return
    }
    const command = nameOf(toWord(name)) + node.text.slice(name.endIndex - node.startIndex)
    const inputs = redirects.flatMap(inputOf)
    steps.push({
      prefix: node.text.slice(0, name.startIndex - node.startIndex).trim(),
      text: [command, ...outerRedirects.flatMap(redirectedFiles).map(({ text }) => text)].join(" "),
      words: [...words, ...redirects.flatMap((redirect) => redirect.childrenForFieldName("argument"))].map(toWord),
      files: files.map(({ file }) => file),
      ...(inputs.length > 0 && { input: inputs.join("\n") }),
      isPiped: hasPipedInput(node),
      guardsNext: isFollowedByAnd(node)
    })
  }

  /** The files of a redirection, without file descriptors ("2>&1") and devices such as /dev/null. */
  const redirectedFiles = (redirect: Node): readonly { readonly text: string; readonly file: ShellWord }[] => {
    if (redirect.type === "heredoc_redirect") return redirect.childrenForFieldName("redirect").flatMap(redirectedFiles)
    const targets = redirect.type === "file_redirect" ? redirect.childrenForFieldName("destination") : []
    return targets
      .filter(({ type }) => type !== "number")
      .map((target) => ({ text: redirect.text, file: toWord(target) }))
      .filter(({ file }) => !isDevice(file.value))
  }

  const assignVariable = (node: Node) => {
    const name = node.childForFieldName("name")?.text ?? ""
    const value = node.childForFieldName("value")
    const before = node.text.startsWith(`${name}+=`) ? (variables.get(name) ?? unknownText) : ""
    setVariable(name, before + (value === null ? "" : toWord(value).value), node.text)
  }

  const setVariable = (name: string, value: string, code: string) => {
    variables.set(name, value)
    // Only changes to exported variables affect other programs. zsh has lower-case names for some, such as "path".
    if (name.toUpperCase() in process.env) steps.push((/[$`]/.test(code) ? vagueStatement : statement)(code))
  }

  const toWord = (node: Node): ShellWord => ({
    text: node.text,
    value: /^~(\/|$)/.test(node.text)
      ? variables.get("HOME") + unquotedText(node, valueOf).slice(1)
      : node.text.startsWith("~")
        ? unquotedText(node, valueOf).replace(/^~(\+|-?)/, (_, sign) => (sign === "+" ? "." : `${dirname(Path.home)}/`))
        : unquotedText(node, valueOf),
    code: unquotedText(node, ({ text }) => text)
  })

  const valueOf = (expansion: Node) => variables.get(/^\$\{?(\w+)\}?$/.exec(expansion.text)?.[1] ?? "") ?? unknownText

  const inputOf = (redirect: Node) =>
    redirect.type === "herestring_redirect"
      ? redirect.namedChildren.map((text) => toWord(text).code)
      : redirect.namedChildren.filter(({ type }) => type === "heredoc_body").map(({ text }) => text)

  read(root)
  return [...steps, ...matchOutsideStrings(root, line, arrayElementPattern).map(vagueStatement)]
}

/** Nodes that can have redirections without a command: "$(<file)" reads a file. */
const redirectableNodes = new Set(["redirected_statement", "function_definition", "command_substitution"])

const subshellNodes = new Set(["subshell", "command_substitution", "process_substitution", "function_definition"])

/**
 * Bash also runs commands that it finds in values: in arithmetic, array indices, indirect names and prompts. The forms
 * matched here are safe; any other is judged as a command of its own.
 */
const harmlessForms: Readonly<Record<string, RegExp>> = {
  // Other shells end the string at an escaped quote, bash doesn't.
  ansi_c_string: /^((?!\\').)*$/s,
  arithmetic_expansion: /^\$[^a-z_`$]*$/i,
  c_style_for_statement: /^$/,
  compound_statement: /^(?!\(\()|^[^a-z_`$]*$/i,
  expansion: /^\$\{#?(\w+|[@*])(\[.*?\])?(:\s*-?\d+(:-?\d+)?|:?[-=+?#%/^,](\$(?=[\w@*#?!$'-])|[^$(`])*)?\}$/,
  subscript: /\[(-?\d+|[@*])\]$/,
  // "[" is a program: operators such as "<" in its arguments are read by the shell.
  test_command: /^(?!\[\[.*(\s-(eq|ne|[gl][et])\s|[<>=]\()|.*\W-(v|t(?!\s+\d+\s))\s|\[(?!\[).*[<>|&\n])/s,
  // Assignments to the shell's own tables, such as aliases and functions, change which program a name runs.
  variable_assignment:
    /^(?!\w+\+?=\(.*\]=|((dis_)?([gs]?aliases|functions)|commands|options)\+?=\(|(BASH_\w+|(READ)?NULLCMD)\b)/s
}

/** Shells evaluate values of numeric variables as arithmetic: in zsh, "LINES=a" runs commands in the value of "a". */
const isEvaluated = ({ text, parent }: Node) =>
  numericVariables.test(text) &&
  !/=\d*$/.test(parent!.text) &&
  (parent!.type !== "expansion" || parent!.text.includes("="))
const numericVariables =
  /^(BAUD|COLUMNS|DIRSTACKSIZE|E?[GU]ID|ERRNO|FUNCNEST|HISTCMD|HISTSIZE|KEYTIMEOUT|LINES|LISTMAX|LOGCHECK|MAILCHECK|OPTIND|S?RANDOM|SAVEHIST|SECONDS|SHLVL|TMOUT|TRY_BLOCK_\w+|TTYIDLE)$/

/**
 * Array elements without braces, as zsh allows them ("$a[i]"), and modifiers with arithmetic ("$a:F:i:h"). In bash,
 * "{a[i]}>file" contains an array element too.
 */
const arrayElementPattern =
  /\$[\^=~+#]*(\w+|[@*#?$!-])(\[-?\d+\])?(\[(?!(-?\d+|[@*])\])[^\]\n]*\]?|:([^\n]*:)?[fgw]*[FW])|\{\w+\[[^\n]*?\]\}(?=[<>])/g

/** Code in a node that the grammar doesn't parse as commands. */
function codeIn(node: Node, grammar: "bash" | "sh"): readonly string[] {
  if (node.type === "variable_name") return isEvaluated(node) ? [node.text] : []
  if (node.type !== "heredoc_redirect")
    return harmlessForms[node.type]?.test(formOf(node, grammar)) === false ? [node.text] : []
  if (isQuoted(node)) return []
  const body = partOf(node, "heredoc_body")?.text ?? ""
  return Array.from(body.matchAll(/\\.|`((?:\\.|[^`\\])*)`/gs)).flatMap(([, code]) => code ?? [])
}

/** Returns the node's text in the form that `harmlessForms` expects. */
function formOf({ type, text, parent }: Node, grammar: "bash" | "sh") {
  // In sh, "[[" is a program too: "[[ a > b ]]" writes to the file b.
  if (type === "test_command" && grammar === "sh") return text.replace(/^\[\[/, "[")
  // Within quotes, a parenthesis is an ordinary character, as in "${title:-paper (1)}".
  const isInText = type === "expansion" && parent?.type === "string" && !text.includes('"')
  return isInText ? text.replace(/(?<![$<>])\(/g, "") : text
}

/** Frequent nodes that can't contain commands, skipped for speed. */
const nodesWithoutCommands = new Set(["word", "raw_string", "simple_expansion", "string_content", "heredoc_content"])

/** Whether the command reads from a pipe, or from the input of a group, loop or function around it. */
function hasPipedInput(node: Node): boolean {
  const { parent, previousNamedSibling } = node
  if (parent === null) return false
  if (parent.type === "list" && previousNamedSibling !== null) return hasPipedInput(outermostList(parent))
  return (
    (parent.type === "pipeline" && previousNamedSibling !== null) ||
    /^(function_definition|heredoc_redirect|process_substitution)$/.test(parent.type) ||
    (parent.type === "redirected_statement" && parent.namedChildren.some(({ type }) => type.startsWith("here"))) ||
    hasPipedInput(parent)
  )
}

/** The grammar puts all of "b && c" into the pipeline of "a | b && c". */
function outermostList(node: Node): Node {
  const { parent } = node
  return parent !== null && /^(list|pipeline|redirected_statement)$/.test(parent.type) ? outermostList(parent) : node
}

function isFollowedByAnd(node: Node): boolean {
  const { parent, nextSibling: next } = node
  if (parent?.type === "redirected_statement" || (next === null && parent?.type === "list"))
    return isFollowedByAnd(parent)
  return next?.type === "&&"
}

/** Returns a word without its quotes. `expand` returns the text for a variable or a command substitution. */
function unquotedText(node: Node, expand: (expansion: Node) => string): string {
  switch (node.type) {
    case "command_name":
    case "concatenation":
    case "variable_assignment":
      return node.children.map((part) => unquotedText(part, expand)).join("")
    case "raw_string":
      return node.text.slice(1, -1)
    case "string":
      return spellString(node, expand)
    case "simple_expansion":
    case "expansion":
    case "command_substitution":
    case "process_substitution":
    case "arithmetic_expansion":
      return expand(node)
    case "ansi_c_string":
      return node.text.includes("\\") ? expand(node) : node.text.slice(2, -1)
    default:
      return node.text.replace(/\\(\n|(.))/gs, "$2")
  }
}

function spellString(node: Node, expand: (expansion: Node) => string) {
  let text = ""
  let at = node.text.indexOf('"') + 1
  const unescapeUntil = (end: number) => node.text.slice(at, end).replace(/\\(\n|(["\\$`]))/g, "$2")
  for (const part of node.namedChildren) {
    if (part.type === "string_content") continue
    text += unescapeUntil(part.startIndex - node.startIndex) + expand(part)
    at = part.endIndex - node.startIndex
  }
  return text + unescapeUntil(node.text.length - 1)
}

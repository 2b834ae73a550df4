// Writes a line of bash in another way, and loses nothing that a shell would evaluate: what isn't kept of a replaced node
// must have one of a few forms that have no effect.

import type { Node } from "web-tree-sitter"
import { foreign, isPlainLine, variableName } from "#server/tool/shell/harmless.ts"

const listText = String.raw`(?:[\w.,:/@%+*?-]|(?<=\w)=|${foreign})`
const choice = String.raw`(?:[\w./-]|${foreign})*`
const braces = String.raw`\{(?:${choice}(?:,${choice})+|\d{1,4}\.\.\d{1,4})\}`
const listWord = `(?:${listText}+(?:${braces}${listText}*)?|${braces}${listText}*)`
/** The beginning of a loop, with groups for the name of its variable and for its list. */
export const loopStart = String.raw`for (${variableName}) in[ \t]+(${listWord}(?:[ \t]+${listWord})*)[ \t]*[;\n]`

/**
 * What may stand around the kept code, "\0", or in its place. None of it has an effect, and all shells read it alike. White
 * space is only what they take for it.
 */
const inertForms: Readonly<Record<string, RegExp>> = {
  arithmetic_expansion: /^\$\(\([\d +*/%-]+\)\)\0$/,
  // In other encodings, a backslash can be half of a character.
  command: /^(LC_ALL|LANG)=(C|POSIX|[\w.]*\.utf-?8) +\0$/i,
  command_substitution: /^\$\( *\0 *\)$/,
  expansion: new RegExp(String.raw`^\$\{${variableName}\}\0$`),
  for_statement: new RegExp(String.raw`^${loopStart}[ \t\n]*do[ \t\n]+\0[ \t\n]*[;\n][ \t\n]*done$`, "u"),
  process_substitution: /^<\( *\0 *\)$/,
  simple_expansion: new RegExp(String.raw`^\$${variableName}${foreign}*\0$`, "u")
}

export interface Replacement {
  /** Neighbours in the node, which are kept with all that stands between them. In these, nodes are replaced too. */
  readonly kept: readonly Node[]
  /** Writes the kept code once for each of these. */
  readonly forEach?: readonly Rewrite[]
  /** Takes the place of the node. The kept code then becomes a command before the line. */
  readonly text?: string
}

/** Returns undefined for a node that stays, though others in it may be replaced. */
export type Rewrite = (node: Node) => Replacement | undefined

/** Code, and the commands that were taken out of it. */
interface Written {
  readonly code: string
  readonly inner: readonly string[]
}

/** Returns the line as it is if the grammar doesn't understand it. */
export function rewriteLine(line: string, root: Node, rewrite: Rewrite) {
  const isClear = !root.hasError && root.descendantsOfType("command").every((command) => isInOneLine(command, line))
  if (!isClear) return line

  const write = (start: number, nodes: readonly Node[], end: number, rewrite: Rewrite): Written => {
    let code = ""
    let at = start
    const inner: string[] = []
    for (const node of nodes) {
      const first = startOf(node)
      const written = replace(node, first, rewrite) ?? write(first, node.children, node.endIndex, rewrite)
      code += line.slice(at, first) + written.code
      inner.push(...written.inner)
      at = node.endIndex
    }
    return { code: code + line.slice(at, end), inner }
  }

  const replace = (node: Node, first: number, rewrite: Rewrite): Written | undefined => {
    const replacement = rewrite(node)
    if (replacement === undefined) return undefined
    const { kept, forEach = [rewrite], text } = replacement
    const start = kept[0]?.startIndex ?? node.endIndex
    const end = kept.at(-1)?.endIndex ?? node.endIndex
    const form = `${line.slice(first, start)}\0${line.slice(end, node.endIndex)}`
    if (inertForms[node.type]?.test(form) !== true) return undefined
    const written = forEach.map((one) => write(start, kept, end, one))
    const codes = written.map(({ code }) => code)
    const inner = written.flatMap((one) => one.inner)
    // A quotation mark without its partner would change what the rest of the line means.
    if (!codes.every((code) => isPlainLine(code, "bash"))) return undefined
    if (text === undefined) return { code: codes.join("; "), inner }
    // In a subshell, this has no effect on the rest of the line.
    if (codes.some((code) => /cd|chdir|(push|pop)d/.test(code))) return undefined
    return { code: text, inner: kept.length > 0 ? [...inner, ...codes] : inner }
  }

  const { code, inner } = write(0, root.children, line.length, rewrite)
  return [...inner, code].join("; ")
}

/** The grammar counts blanks before an expansion as a part of it. */
const startOf = ({ text, endIndex }: Node) => endIndex - text.trimStart().length

/** The grammar sometimes takes the end of a line for a blank, and two commands for one. */
const isInOneLine = ({ children }: Node, line: string) =>
  children.every(
    (child, index) => !line.slice(children[index - 1]?.endIndex ?? startOf(child), startOf(child)).includes("\n")
  )

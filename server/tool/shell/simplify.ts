// Writes a line as plain commands that are harmless only if the line is: 'echo "now $(date)"' as 'echo "now 0"' and
// "date", "diff <(ls a) b" as "diff output b" and "ls a", "LC_ALL=C sort a" as "sort a", and a loop as what it runs.

import type { Node } from "web-tree-sitter"
import { Shell } from "#server/project/shell/shell.ts"
import { findLoop } from "#server/tool/shell/loop.ts"
import { withBashTree } from "#server/tool/shell/parser.ts"
import { type Replacement, type Rewrite, rewriteLine } from "#server/tool/shell/rewriting.ts"

export async function simplifyLine(line: string, shell: string, cwd: string) {
  const loop = await findLoop(line, shell, cwd)

  /** `value` is that of the loop's variable. */
  const simplifyWith =
    (value?: string): Rewrite =>
    (node): Replacement | undefined => {
      switch (node.type) {
        // An assignment can stand before the name.
        case "command":
          return { kept: node.children.slice(1) }
        case "process_substitution":
          return isWholeWord(node) ? { kept: node.namedChildren, text: "output" } : undefined
        case "command_substitution":
          return isQuoted(node) && isPrinted(node) ? { kept: node.namedChildren, text: "0" } : undefined
        case "arithmetic_expansion":
          return isPrinted(node) ? { kept: [], text: "0" } : undefined
        case "for_statement": {
          const isFirst = line.slice(0, node.startIndex).trim() === ""
          const body = node.lastChild?.namedChildren ?? []
          return loop && isFirst ? { kept: body, forEach: loop.values.map((one) => simplifyWith(one)) } : undefined
        }
        case "simple_expansion":
        case "expansion": {
          // The grammar sometimes counts Chinese letters after a name as a part of it.
          const [, name, rest = ""] = /\$\{?(\w+)\}?(.*)$/s.exec(node.text) ?? []
          const isKnown = name === loop?.name && endsName(node, rest + line.slice(node.endIndex), shell)
          return isKnown && value !== undefined && isPlain(value, node) ? { kept: [], text: value + rest } : undefined
        }
      }
    }

  return withBashTree(line, (root) => rewriteLine(line, root, simplifyWith()))
}

/** Whether it isn't only a part of an argument or of a file's name. */
const isWholeWord = ({ parent }: Node) => parent?.type === "command" || parent?.type === "file_redirect"

const isQuoted = ({ parent }: Node) => parent?.type === "string"

/** Whether `echo` prints it, so that any text can take its place. */
function isPrinted(node: Node) {
  const command = isQuoted(node) ? node.parent?.parent : node.parent
  return command?.type === "command" && command.childForFieldName("name")?.text === "echo"
}

/** Whether the name of a variable surely ends before this text. */
function endsName(node: Node, next: string, shell: string) {
  if (node.type === "expansion") return true
  // zsh takes these for an index or a modifier.
  if (/^[^\0-\x7f]*(\[|:\w)/.test(next)) return false
  if (isPrinted(node) || /^[\0-\x7f]|^$/.test(next)) return true
  const name = Shell.name(shell)
  // In zsh, names can have letters of all scripts. On macOS, bash takes some of their bytes for letters.
  return name === "zsh" ? /^\p{P}/u.test(next) : /^(bash|dash|sh)$/.test(name) && process.platform !== "darwin"
}

/** Whether the shell uses a value as it is. Without quotes, it splits it at blanks and looks for wildcards in it. */
const isPlain = (value: string, node: Node) =>
  /^[^"$`\\\p{C}]*$/u.test(value) && (isQuoted(node) || /^[^\s*?[\]{}()<>|&;#~!=']+$/.test(value))

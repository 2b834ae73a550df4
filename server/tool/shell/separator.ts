// Where PowerShell ends a command. Its grammar takes some of these signs for a part of a word, a text or a comment.

import type { Node } from "web-tree-sitter"

/** Whether the grammar passes over one; behind it a command may be hidden. */
export const hidesSeparator = (root: Node, line: string) =>
  separatorsOf(line).some((index) => {
    const { childCount, text, type } = root.descendantForIndex(index)!
    return childCount > 0 ? type.startsWith("command") : !/^([\s;|&(){}$@]*|[\d*]>&\d)$/.test(text)
  })

const single = "['‘’‚‛]"
const double = '["“”„]'
const lineEnd = "(?:\\r\\n?|\\n)"

/**
 * What stands in a line as one piece. All kinds of quotes are alike, and within a word they have the same meaning. A
 * line with an open end does not run.
 */
const token = new RegExp(
  [
    // What follows is passed on as it stands, quotes and all.
    "[^\\S\\r\\n]--%[^\\r\\n]*",
    "`(?:\\r\\n|[^])",
    `(?<=^|[\\s;|&({,=])@${single}[^\\S\\r\\n]*${lineEnd}(?:(?:[^]*?${lineEnd})?${single}@|[^]*)`,
    `${single}(?:[^'‘’‚‛]|${single}{2})*${single}`,
    "\\$\\{(?:`[^]|[^}`])*\\}?",
    "<#(?:[^]*?#>|[^]*)",
    "(?<=^|[\\s;|&(){},])#[^\\r\\n]*",
    `@${double}[^\\S\\r\\n]*(?=${lineEnd})`,
    "[^]"
  ].join("|"),
  "gy"
)
const inText = new RegExp("`[^]|" + `${double}{2}|\\$\\(|[^]`, "gy")
const inLines = new RegExp("`[^]|" + `${lineEnd}${double}@|\\$\\(|[^]`, "gy")

function separatorsOf(line: string): readonly number[] {
  const found: number[] = []
  /** Around the place: brackets, and the texts in which they stand. */
  const around = [token]
  for (let at = 0; at < line.length;) {
    const rules = around.at(-1)!
    rules.lastIndex = at
    const [sign] = rules.exec(line)!
    if (rules === token) {
      if (/^\s--%/.test(sign)) for (const { index } of sign.matchAll(/[;|&]/g)) found.push(at + index)
      else if (/^@["“”„]/.test(sign)) around.push(inLines)
      else if (/^["“”„]/.test(sign)) around.push(inText)
      else if (sign === "(") around.push(token)
      else if (sign === ")" && around.length > 1) around.pop()
      if (/^[;|&(){}\r\n]$/.test(sign) && line.slice(at, at + 2) !== "\r\n") found.push(at)
    } else if (sign === "$(") {
      around.push(token)
      found.push(at + 1)
    } else if (rules === inText ? /^["“”„]$/.test(sign) : /["“”„]@$/.test(sign)) around.pop()
    at += sign.length
  }
  return found
}

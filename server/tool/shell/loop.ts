// Writes a loop over files as the commands that it runs, so that these can be judged like any others.

import { variableName } from "#server/tool/shell/harmless.ts"
import { expandWildcard } from "#server/tool/shell/reading.ts"

const loopForm = new RegExp(
  String.raw`^\s*for (${variableName}) in ([^\n;"'$\x60\\]+)[;\n]\s*do\s+([^]+?)\s*[;\n]\s*done\s*(\|[^|][^]*)?$`
)

const maxValues = 200

/** Returns undefined if the line is no such loop, or uses its variable in a way that isn't understood. */
export async function unrollLoop(line: string, cwd: string) {
  const [, variable, list, body, pipe = ""] = loopForm.exec(line) ?? []
  if (variable === undefined || list === undefined || body === undefined) return undefined
  const values: string[] = []
  for (const word of list.trim().split(/[ \t]+/)) {
    const matches = /[*?]/.test(word) ? await expandWildcard(word, [cwd]) : []
    if (matches === undefined) return undefined
    const names = matches.flat().map(({ name }) => name)
    values.push(...(names.length > 0 ? names : [word]))
  }
  if (values.length > maxValues) return undefined
  const commands = values.map((value) => insertValue(body, variable, value))
  if (commands.includes(undefined)) return undefined
  return [...commands, ...(pipe === "" ? [] : [`true ${pipe}`])].join("; ")
}

/** Puts a value in the place of a variable. What it leaves as it is, such as "${f%.pdf}", is no plain text. */
function insertValue(body: string, variable: string, value: string) {
  // zsh takes what follows for an index or a modifier.
  const uses = new RegExp(String.raw`\\[^]|\$(?:${variable}(?![\w[]|:\w)|\{${variable}\})`, "g")
  const insert = (text: string) => text.replace(uses, (use) => (use.startsWith("\\") ? use : value))
  const isPlainInQuotes = /^[^"$`\\\p{C}]*$/u.test(value)
  // Without quotes, the shell splits a value at blanks and looks for wildcards in it.
  const isPlain = isPlainInQuotes && /^[^\s*?[\]{}()<>|&;#~!=']+$/.test(value)
  let isUnderstood = isPlainInQuotes
  const text = body.replace(/'[^']*'|"(?:[^"\\]|\\[^])*"|(?:\\[^]|[^'"\\])+/g, (piece) => {
    if (piece.startsWith("'")) return piece
    const result = insert(piece)
    isUnderstood &&= isPlain || piece.startsWith('"') || result === piece
    return result
  })
  return isUnderstood ? text : undefined
}

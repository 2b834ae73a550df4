// Finds the commands of a line for cmd.exe. Its language has no grammar that could be written down; these are the rules
// that it keeps to in practice.

import {
  nameOf,
  type ShellCommand,
  type ShellStep,
  type ShellWord,
  statement,
  unknown
} from "#server/tool/shell/command.ts"

export const readCmd = (line: string): ReadonlyArray<ShellStep> =>
  piecesOf(line).flatMap(({ text, isPiped, guards }) => {
    const command = commandOf(text, guards)
    if (command === undefined) return []
    // Each end of a pipe is a process of its own.
    return isPiped ? ["enter", command, "leave"] : [command]
  })

interface Piece {
  readonly text: string
  readonly isPiped: boolean
  readonly guards: boolean
}

/** A caret takes the next character's meaning away, and so do quotes, which end with the line. */
const token = /\^[^]|"[^"\n]*"?|[<>]&\d|&&|\|\||[&|\n()]|[^&|\n()"^<>]+|[^]/g

/** The commands between "&", "|" and brackets, with the words that may stand before them. */
const piecesOf = (line: string) => {
  const pieces: Array<Piece> = []
  let [text, depth, isInSet, isPiped] = ["", 0, false, false]
  const end = (sign: string) => {
    // What a loop goes through is no command, unless it stands in quotes.
    const code = isInSet ? (/^\s*['`](.*)['`]\s*$/s.exec(text)?.[1] ?? "") : text
    pieces.push({ text: code, isPiped: isPiped || sign === "|", guards: sign === "&&" })
    isPiped = sign === "|"
    isInSet = sign === "(" && /^\s*@?for\b/i.test(text)
    text = ""
  }
  for (const [sign] of line.matchAll(token)) {
    if (sign === "(" && /^[\s@]*(if\b.*|for\b.*\bin\s*|(.*\)\s*)?else\s*|do\s*)?$/is.test(text)) {
      depth++
      end(sign)
    } else if (sign === ")" && depth > 0) {
      depth--
      end(sign)
    } else if (/^(&&?|\|\|?|\n)$/.test(sign)) end(sign)
    else text += sign
  }
  end("")
  return pieces
}

/** What runs only sometimes, or for each of several files. */
const condition =
  /^if\s+((\/i|not)\s+)*((exist|defined|errorlevel|cmdextversion)\s+("[^"]*"|\S+)|("[^"]*"|[^\s=]+)\s*(==|\s(equ|neq|lss|leq|gtr|geq)\s)\s*("[^"]*"|\S+))/i
const before = new RegExp(`^([\\s@]+|(do|else)\\b|for\\b.*\\bin\\s*$|${condition.source.slice(1)})`, "is")

const redirection = /\d?(?:>>?|<)\s*(&\d|(?:"[^"]*"|\^.|[^\s"^<>])+)/g
/** Commands of the shell itself end where a sign stands: "del/q" and "cd..". */
const own =
  /^(call|cd|chdir|copy|del|dir|echo|erase|md|mkdir|move|popd|pushd|rd|ren|rename|rmdir|set|start|type)(?=[^\w\s-])/i

const commandOf = (piece: string, guards: boolean): ShellCommand | undefined => {
  let text = piece
  while (before.test(text)) text = text.replace(before, "")
  text = text.trim()
  const files = Array.from(text.matchAll(redirection), ([, file = ""]) => word(file)).filter(
    ({ value }) => !/^(&\d|nul:?|con:?)$/i.test(value)
  )
  const [name, ...args] = (text.replace(own, "$1 ").replace(redirection, " ").match(wordForm) ?? []).map(word)
  if (name === undefined) return files.length === 0 ? undefined : { ...statement(text), files, guards }
  // A drive alone is a change to it.
  const isDrive = /^[a-z]:$/i.test(name.value)
  return {
    prefix: "",
    text: text.replace(own, "$1 ").replace(wordForm, (first, _, at) => (at === 0 ? nameOf(name) : first)),
    words: isDrive ? [word("cd"), word(`${name.value}\\`)] : [name, ...args],
    files,
    guards,
    ignoresCase: true,
    hasSlashOptions: true
  }
}

const wordForm = /("[^"]*"?|\^.|[^\s"^])+/g

const word = (text: string): ShellWord => {
  const code = text.replace(/"|\^(.)/g, "$1")
  return { text, value: expand(code), code }
}

/** Variables are filled in before the line is read at all. */
const expand = (text: string) =>
  text
    .replace(/%([^%:]+)%/g, (whole, name: string) => (/^cd$/i.test(name) ? "." : (process.env[name] ?? whole)))
    .replace(/%.*/s, unknown)

// Finds the commands in a line for cmd.exe. Its language has no formal grammar; these rules describe how it behaves in
// practice.

import { inOneLine } from "#server/project/shell/command.ts"
import { variableOf } from "#server/runtime/process/environment.ts"
import {
  nameOf,
  type ShellCommand,
  type ShellStep,
  type ShellWord,
  statement,
  unknownText
} from "#server/tool/shell/command.ts"

export function readCmd(code: string, env: NodeJS.ProcessEnv): readonly ShellStep[] {
  const line = inOneLine(code)
  const pieces = piecesOf(line)
  const hasPipe = pieces.some(({ isPiped }) => isPiped)
  return pieces.flatMap((piece): readonly ShellStep[] => {
    const text = withoutConditions(piece.text)
    const command = commandOf(text, piece.guardsNext, env)
    if (command === undefined) return []
    const [path] = programPath.exec(withoutCarets(text)) ?? []
    const found = [{ ...command, isPiped: hasPipe }, ...(path === undefined ? [] : [statement(path)])]
    // Each side of a pipe runs in a process of its own, so its `cd` doesn't affect later commands.
    return piece.isPiped ? ["enter", ...found, "leave"] : found
  })
}

interface Piece {
  readonly text: string
  readonly isPiped: boolean
  readonly guardsNext: boolean
}

/** A caret escapes the next character. Quotes escape operators too, and end with the line at the latest. */
const tokenPattern = /\^[^]|"[^"\n]*"?|[<>]&\d|&&|\|\||[&|\n()]|[^&|\n()"^<>]+|[^]/g

/** Splits the line at "&", "|" and parentheses. The pieces can still begin with conditions. */
function piecesOf(line: string) {
  const pieces: Piece[] = []
  let text = ""
  let depth = 0
  let loop = ""
  let isPiped = false
  let last = ""
  const endPiece = (sign: string) => {
    if (last === ")") text = text.replace(/^\s*(do|else)\b/i, "")
    last = sign
    if (loop === "") pieces.push({ text, isPiped: isPiped || sign === "|", guardsNext: sign === "&&" })
    else pieces.push(...piecesOf(sourceOf(text, loop)))
    isPiped = sign === "|"
    loop = sign === "(" && /^\s*@?for\b/i.test(text) ? text : ""
    text = ""
  }
  for (const [sign] of line.matchAll(tokenPattern)) {
    if (sign === "(" && /^[\s@]*(if\b.*|for\b.*\bin\s*|(.*\)\s*)?else\s*|do\s*)?$/is.test(text)) {
      depth++
      endPiece(sign)
    } else if (sign === ")" && depth > 0) {
      depth--
      endPiece(sign)
    } else if (/^(&&?|\|\|?|\n)$/.test(sign)) endPiece(sign)
    else text += sign
  }
  endPiece("")
  return pieces
}

/** The source of a "for" loop: a command, whose output it reads, or files, whose lines it reads with "/f". */
function sourceOf(set: string, loop: string) {
  const command = /^\s*['`](.*)['`]\s*$/s.exec(set)?.[1]
  if (command !== undefined) return withoutCarets(command).replace(/^"(.*)"$/s, "$1")
  return /\/f/i.test(loop) ? (set.match(wordPattern) ?? []).map((file) => `<${file}`).join(" ") : ""
}

/** Conditions and loops before a command. */
const operand = /(?:"[^"]*"|\^[^]|[^\s",;=^])+/.source
const condition = `if\\s+((/i|not)\\s+)*((exist|defined|errorlevel|cmdextversion)\\s+${operand}|${operand}\\s*(==|\\s(equ|neq|lss|leq|gtr|geq)\\s)\\s*${operand})`
const conditionPrefix = new RegExp(`^([\\s@,;=]+|for\\b.*\\bin\\s*$|${condition})`, "is")

const redirection = /\d?(?:>>?|<)\s*(&\d|(?:"[^"]*"|\^.|[^\s"^<>])+)/g
const builtIns = "call|cd|chdir|copy|del|dir|echo|erase|md|mkdir|move|popd|pushd|rd|ren|rename|rmdir|set|start|type"
/** Names that end without a space: before "/", as in "ipconfig/all", and for built-in commands also in "cd..". */
const nameWithoutSpace = new RegExp(`^([\\w-]+(?=[/,;=])|${builtIns})(?=[^\\w\\s-])`, "i")
/** In "cd\..\a.bat", cmd.exe searches for a program with this path first. */
const programPath = new RegExp(`^(${builtIns})(?=[^\\w\\s/,;=(-])\\S*\\\\\\S*[^\\s.\\\\"]`, "i")

function withoutConditions(piece: string) {
  let text = piece
  while (conditionPrefix.test(text)) text = text.replace(conditionPrefix, "")
  return text.trim()
}

function commandOf(text: string, guardsNext: boolean, env: NodeJS.ProcessEnv): ShellCommand | undefined {
  const toWord = (written: string) => wordOf(written, env)
  const files = Array.from(text.matchAll(redirection), ([, file = ""]) => toWord(file)).filter(
    ({ value }) => !/^(&\d|nul:?|con:?)$/i.test(value)
  )
  const [name, ...args] = (
    text.replace(nameWithoutSpace, "$1 ").replace(redirection, " ").match(wordPattern) ?? []
  ).map(toWord)
  // An "if" or "for" that was not recognised above is judged as a whole.
  if (/^(if|for)$/i.test(name?.value ?? "")) return { ...statement(text), files, guardsNext }
  if (name === undefined) return files.length === 0 ? undefined : { ...statement(text), files, guardsNext }
  // "D:" alone changes to that drive.
  const isDrive = /^[a-z]:$/i.test(name.value)
  return {
    prefix: "",
    text: text
      .replace(nameWithoutSpace, "$1 ")
      .replace(wordPattern, (first, _, at) => (at === 0 ? nameOf(name) : first)),
    words: isDrive ? [toWord("cd"), toWord(`${name.value}\\`)] : [name, ...args],
    files,
    guardsNext,
    ignoresCase: true,
    hasSlashOptions: true
  }
}

const wordPattern = /("[^"]*"?|\^.|[^\s"^])+/g

function wordOf(written: string, env: NodeJS.ProcessEnv): ShellWord {
  const text = withoutCarets(written)
  const code = text.replaceAll('"', "")
  return { text, value: expandVariables(code, env), code }
}

/** Removes the carets that escape characters. Within quotes, a caret is an ordinary character. */
const withoutCarets = (text: string) => text.replace(/("[^"]*"?)|\^([^])/g, "$1$2")

const expandVariables = (text: string, env: NodeJS.ProcessEnv) =>
  text
    .replace(/%([^%:]+)%/g, (whole, name: string) => (/^cd$/i.test(name) ? "." : (variableOf(env, name) ?? whole)))
    .replace(/%.*/s, unknownText)
